/**
 * Adds operations to the schema of a plain record, so that both go by the record's name. An operation may take the
 * place of the schema's own of that name (`make`), which plain assignment can't do.
 */
export const withOperations = <S extends object, O extends object>(schema: S, operations: O): S & O =>
  Object.defineProperties(schema, Object.getOwnPropertyDescriptors(operations)) as S & O

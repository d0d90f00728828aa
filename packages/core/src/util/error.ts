// Named errors: a fixed name and a record of data, which can be stored on a message, sent in an event and returned over
// HTTP. A kind is declared once and gives both the class to throw and the schema of its plain form.

import * as PlainForm from "@zodezidez/schema/named-error"
import { Predicate, Schema } from "effect"

interface Plain<Name, Data> {
  readonly name: Name
  readonly data: Data
}

type PlainSchema<Name extends string, Data extends Schema.Top> = ReturnType<typeof PlainForm.record<Name, Data>>

/** The class of one kind of error. */
export interface Kind<Name extends string, Data extends Schema.Top> {
  /** The data is taken as it is; it is checked where the plain form is decoded. */
  new (
    data: Data["Type"],
    options?: ErrorOptions,
  ): Plain<Name, Data["Type"]> & { toObject(): Plain<Name, Data["Type"]> } & NamedError
  readonly tag: Name
  readonly Schema: PlainSchema<Name, Data>
  schema(): PlainSchema<Name, Data>
  /** True for errors of this kind and for their plain form. */
  isInstance(value: unknown): value is Plain<Name, Data["Type"]>
}

export abstract class NamedError extends Error {
  abstract readonly data: unknown
  abstract toObject(): Plain<string, unknown>

  static hasName(value: unknown, name: string) {
    return Predicate.isObjectOrArray(value) && "name" in value && value.name === name
  }

  /** Declares a kind from its name and the schema, or the fields, of its data. */
  static create<const Name extends string, Data extends Schema.Top>(name: Name, data: Data): Kind<Name, Data>
  static create<const Name extends string, const Fields extends Schema.Struct.Fields>(
    name: Name,
    data: Fields,
  ): Kind<Name, Schema.Struct<Fields>>
  static create(name: string, data: Schema.Top | Schema.Struct.Fields): Kind<any, any> {
    return NamedError.createSchemaClass(name, Schema.isSchema(data) ? data : Schema.Struct(data))
  }

  static createSchemaClass<const Name extends string, Data extends Schema.Top>(name: Name, data: Data) {
    return NamedError.fromSchema(PlainForm.record(name, data))
  }

  /** Declares the class of a kind whose plain form has its schema already. */
  static fromSchema<Name extends string, Data extends Schema.Top>(schema: PlainSchema<Name, Data>): Kind<Name, Data> {
    const tag = schema.fields.name.literal
    const kind = class extends NamedError {
      static readonly tag = tag
      static readonly Schema = schema
      static schema = () => schema
      static isInstance = (value: unknown): value is Plain<Name, Data["Type"]> => NamedError.hasName(value, tag)

      override readonly name = tag
      readonly data: Data["Type"]

      constructor(data: Data["Type"], options?: ErrorOptions) {
        super(tag, options)
        this.data = data
      }

      toObject() {
        return { name: tag, data: this.data }
      }
    }
    return Object.defineProperty(kind, "name", { value: tag })
  }

  /** Any failure without a kind of its own. */
  static readonly Unknown: Kind<"UnknownError", typeof PlainForm.Unknown.fields.data> = NamedError.fromSchema(
    PlainForm.Unknown,
  )
}

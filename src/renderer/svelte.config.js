// Every component is compiled with runes, for the build and the checker alike.
export default { compilerOptions: { runes: true } }

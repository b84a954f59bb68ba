/**
 * Node's `http`. An `import` of it reads every export, and three of those load a whole second web client that
 * nothing here needs: a tenth of a second and 15 MB at every start.
 */
export const http = process.getBuiltinModule('node:http')

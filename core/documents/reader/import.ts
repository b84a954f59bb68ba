import { readOfficeBuffer } from '../import.ts'

/** An Office file as a document of the studio. */
export default (file: { bytes: Uint8Array; filename: string }) => readOfficeBuffer(file.bytes, file.filename)

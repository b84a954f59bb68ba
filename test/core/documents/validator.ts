import validate from '@ooxml-tools/validate'
import type { DocumentKind } from '../../../common/documents.ts'

/** What a strict outside validator holds against an Office file. Its first call takes some seconds. */
export async function faultsOf(bytes: Uint8Array, kind: DocumentKind): Promise<string[]> {
  const faults = await validate(bytes, kind)
  return faults.map(({ path, description }) => `${path?.partUri} ${path?.xpath}: ${description}`)
}

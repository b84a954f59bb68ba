import { createHash } from 'node:crypto'

/** The S256 code challenge of PKCE sign-ins (RFC 7636). */
export const sha256base64url = (input: string | Uint8Array) =>
  createHash('sha256').update(input).digest('base64url')

export const sha256hex = (input: string | Uint8Array) => createHash('sha256').update(input).digest('hex')

/** What stays out of every list, index and request that is made of whole folders, told by names alone. */
import { baseName } from './files.ts'

const IS_SECRET =
  /^(?:\.env|id_rsa|id_ed25519|credentials)|^(?:\.dev\.vars|secrets?\.(?:json|ya?ml|txt))$|\.(?:env|pem|key|pfx|p12|kdbx)$/i
const IS_LOCK_FILE =
  /^(?:package-lock\.json|pnpm-lock\.yaml|bun\.lockb|(?:yarn|cargo|poetry|composer)\.lock)$/i

/** Whether keys or passwords lie there. In a folder "credentials" everything is secret, in "tokens" each plain text. */
export const isSecretFile = (path: string): boolean =>
  /token.*\.txt$/is.test(path) || path.split(/[\\/]/).some((name) => IS_SECRET.test(name))

/** Lock files are long, and nobody wrote them. */
export const isLeftOut = (path: string): boolean => isSecretFile(path) || IS_LOCK_FILE.test(baseName(path))

import { isInherited } from './records.ts'

const RANDOM_BYTES = 9

/** The prefix and 12 characters of URL-safe base64 from a secure random source. */
export function uid(prefix = ''): string {
  const bytes = crypto.getRandomValues(new Uint8Array(RANDOM_BYTES))
  return (
    prefix +
    btoa(String.fromCharCode(...bytes))
      .replaceAll('+', '-')
      .replaceAll('/', '_')
  )
}

/**
 * Whether a value from outside may name an object; only such a value ever becomes part of a path. Ids are keys
 * of records too, so a name that every record has already, such as `constructor`, is none.
 */
export function isId(value: unknown): value is string {
  return typeof value === 'string' && /^[\w-]{1,128}$/.test(value) && !isInherited(value)
}

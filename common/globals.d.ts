/** The few globals that Node and browsers share and that `common/` may use. */

declare class URLSearchParams {
  constructor(init?: string | Record<string, string>)
  get(name: string): string | null
  has(name: string): boolean
  set(name: string, value: string): void
  delete(name: string): void
  toString(): string
  forEach(each: (value: string, name: string) => void): void
}

declare class URL {
  constructor(url: string, base?: string | URL)
  static canParse(url: string, base?: string): boolean
  static parse(url: string, base?: string): URL | null
  readonly searchParams: URLSearchParams
  href: string
  protocol: string
  hostname: string
  host: string
  port: string
  pathname: string
  search: string
  hash: string
  readonly origin: string
  toString(): string
}

interface AbortSignal {
  readonly aborted: boolean
  readonly reason: any
  addEventListener(type: 'abort', listener: () => void, options?: { once?: boolean }): void
  removeEventListener(type: 'abort', listener: () => void): void
}

declare class TextEncoder {
  encode(text?: string): Uint8Array<ArrayBuffer>
}

declare const crypto: { getRandomValues<T extends Uint8Array>(array: T): T }
declare function btoa(bytes: string): string
declare function setTimeout(callback: () => void, ms?: number): any
declare function clearTimeout(timer: any): void
declare function structuredClone<T>(value: T): T

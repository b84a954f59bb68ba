import { stripVTControlCharacters } from 'node:util'
import { lines } from '../../common/text.ts'

const KEPT = 8000
const SHOWN_LINES = 3
const MAX_SHOWN = 400

/** What launchers and runtimes add to a failure: stack frames, marks under code, counts, advice, places of logs and downloads. */
const NOISE =
  /^(\s+(at|File|raise) |[\s^~|{}]*$|Node\.js v|npm (notice|warn|WARN)\b|A complete log|404\s*(Note|tarball|$)|(If you are behind|In most cases)|(code|errno|syscall) |\s+(code|errno|syscall|address|port|type): |(Installed|Resolved|Prepared|Downloaded) \d+|\s*(Downloading|Downloaded|Building|Built) |Unable to find image |[\w.-]+: Pull|[\da-f]{12}: |(Digest|Status): )/
const SPEAKER = /^npm (error|ERR!) ?/
const TELLS = /error|exception|required|missing|not found|invalid|denied|cause:/i

/** "ModuleNotFoundError" is no fault of the network. */
export const NO_NETWORK =
  /dns error|error sending request|failed to (fetch|lookup)|\b(ENOTFOUND|EAI_AGAIN|ENETUNREACH)\b/i
/** The line that says what could not be reached. */
const REQUEST = /((failed to fetch|request to)\b.*https?:.*)/i
/** A server for release 1 of the protocol's Python library, started with release 2. */
const NEWER_LIBRARY =
  /'Server' object has no attribute|No module named 'mcp\.(server\.fastmcp|types|shared)|cannot import name '\w+' from 'mcp\b|\bmcp 2/i
const OLDER_LIBRARY_HELPS =
  'This server was written for an older release of the Python library "mcp". Install that where it runs: pip install "mcp<2".'

/** The end of what a program writes beside its answers, which says why it fell over. */
export class LastWords {
  #written = ''

  add(text: string): void {
    this.#written = (this.#written + text).slice(-KEPT)
  }

  get tellOfNoNetwork(): boolean {
    return NO_NETWORK.test(this.#written)
  }

  get wantOlderLibrary(): boolean {
    return NEWER_LIBRARY.test(this.#written)
  }

  /** As far as it helps a person: the last lines, and of those the ones that speak of a fault. */
  get text(): string {
    const said = stripVTControlCharacters(this.#written)
      .split(/\r?\n/)
      .map((line) => line.replace(SPEAKER, ''))
      .filter((line) => !NOISE.test(line))
    const request = this.tellOfNoNetwork && said.map((line) => REQUEST.exec(line)?.[0]).find(Boolean)
    if (request) return request.slice(0, MAX_SHOWN)
    const telling = said.filter((line) => TELLS.test(line))
    const last = (telling.length ? telling : said).slice(-SHOWN_LINES).map((line) => line.trim())
    return lines(lines(...last).slice(0, MAX_SHOWN), this.wantOlderLibrary && OLDER_LIBRARY_HELPS)
  }
}

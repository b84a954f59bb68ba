/** `key` is the name of a service, `from` the label of an entry; no value stands here. */
export interface VaultImport {
  at: number
  imported: { key: string; from: string }[]
  skipped: { key: string; reason: string }[]
}

export interface VaultImportReport extends VaultImport {
  /** All tools that the connector offers. */
  tools: string[]
  /** Says that none of the tools is a vault's. */
  note?: string
}

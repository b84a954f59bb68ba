declare module './settings.ts' {
  interface Settings {
    /** The last import. Until there is one, signing in to the organisation's connector starts it. */
    vaultImport?: VaultImport
  }
}

declare module './events.ts' {
  interface ServerEvents {
    'vault.import': VaultImportReport | { error: string }
  }
}

/** `key` is the name of a service, `from` the label of an entry; no value stands here. */
export interface VaultImport {
  at: number
  imported: { key: string; from: string }[]
  skipped: { key: string; reason: string }[]
}

export interface VaultImportReport extends VaultImport {
  /** All that the connector offers. */
  tools: string[]
  /** Only when none of them is a vault's. */
  note?: string
}

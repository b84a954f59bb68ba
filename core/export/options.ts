import { dayAndTime } from '../../common/schedules/zones.ts'
import { Redaction } from './redact.ts'

/** What a caller asks for, under any of these names; everything is on by default. */
export type ChatExportOptions = Partial<
  Record<(typeof NAMES)[keyof typeof NAMES][number] | 'exportedAt' | 'timezone', unknown>
>

const NAMES = {
  tools: ['includeTools', 'tools'],
  attachments: ['includeAttachments', 'attachments', 'images'],
  meta: ['includeMeta', 'includeTimestamps', 'includeFooter', 'meta'],
  redact: ['redact', 'redactSecrets'],
} as const

export interface ExportSettings {
  tools: boolean
  attachments: boolean
  /** Times, models, tokens and counts. */
  meta: boolean
  redact: boolean
  /** ISO 8601, or the caller's own words. */
  exportedAt: string
  /** The time of the export as people write it. */
  exportedOn: string
  /** Whose clock tells the times; without it, this PC's. */
  timezone: unknown
  hide(text: unknown): string
  redaction: Redaction
}

export function readOptions(options: ChatExportOptions): ExportSettings {
  const isOn = (name: keyof typeof NAMES) =>
    readSwitch(NAMES[name].map((key) => options[key]).find((value) => value != null))
  const redact = isOn('redact')
  const redaction = new Redaction()
  const given = options.exportedAt ?? Date.now()
  const { timezone } = options
  const iso = isoTime(given)
  const exportedAt = iso ?? String(given)
  return {
    tools: isOn('tools'),
    attachments: isOn('attachments'),
    meta: isOn('meta'),
    redact,
    exportedAt,
    exportedOn: iso ? dayAndTime(iso, timezone) : exportedAt,
    timezone,
    redaction,
    hide: (text) => (redact ? redaction.text(String(text ?? '')) : String(text ?? '')),
  }
}

function readSwitch(value: unknown): boolean {
  if (typeof value === 'string') return !['0', 'false', 'no', 'off'].includes(value.toLowerCase())
  return value !== false && value !== 0
}

export function isoTime(value: unknown): string | null {
  const date = new Date(value as number)
  return value == null || Number.isNaN(date.getTime()) ? null : date.toISOString()
}

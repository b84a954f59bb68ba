/** A contestant's answer: how it is read from a reply, and how it is written for people. */

import { codeBlock } from '../../common/markdown.ts'
import { isRecord } from '../../common/records.ts'
import { isTooDeep } from '../../common/shape.ts'
import { jsonBetween } from '../models/read-reply.ts'
import { type AnswerShape, validate } from './schema.ts'

const LEAF_DEPTH = 8

export const EMPTY_REPLY = 'the reply was empty'

export const hasMembers = (value: unknown): value is object => typeof value === 'object' && value !== null

/** Only the fence around the reply goes: one within it belongs to the answer. */
export function parseAnswer(reply: string): unknown {
  const text = reply.trim().replace(/^```(json)?|```$/gi, '')
  try {
    const value: unknown = JSON.parse(text)
    return isTooDeep(value) ? undefined : value
  } catch {
    return jsonBetween(text, ['{}', '[]'])
  }
}

export function checkAnswer(shape: AnswerShape, reply: string): { value: unknown } | { why: string } {
  const value = parseAnswer(reply)
  if (value === undefined) return { why: reply.trim() ? 'the reply was not valid JSON' : EMPTY_REPLY }
  if (!shape.schema) return hasMembers(value) ? { value } : { why: 'the reply was not a JSON object' }
  if (shape.schemaIsDefault && isRecord(value)) {
    const { confidence } = value
    const isPercentage = typeof confidence === 'number' && confidence > 1 && confidence <= 100
    if (isPercentage) value.confidence = confidence / 100
  }
  const why = validate(value, shape.schema)
  return why ? { why } : { value }
}

/** The texts, numbers and booleans in a value, all as texts. */
export function leavesOf(value: unknown, depth = 0): string[] {
  if (!hasMembers(value)) return value == null ? [] : [String(value)]
  return depth < LEAF_DEPTH ? Object.values(value).flatMap((member) => leavesOf(member, depth + 1)) : []
}

export const itemText = (item: unknown): string => leavesOf(item).join(' ')

/** "85%"; nothing for an answer that names none. */
export function confidenceOf(answer: unknown): string | undefined {
  if (isRecord(answer) && typeof answer.confidence === 'number')
    return `${Math.round(answer.confidence * 100)}%`
}

export const jsonBlock = (value: unknown): string => codeBlock(JSON.stringify(value, null, 2), 'json')

function evidenceLine(item: unknown): string {
  const [claim, support, source] = isRecord(item) ? [item.claim, item.support, item.source].map(itemText) : []
  const backing = [claim, support].filter(Boolean).join(': ')
  if (!backing) return itemText(item)
  return source ? `${backing} (${source})` : backing
}

const LISTS = [
  ['key_points', 'Key points', itemText],
  ['evidence', 'Evidence', evidenceLine],
  ['caveats', 'Caveats', itemText],
] as const

/** As Markdown. Whatever does not have the default shape is shown as JSON. */
export function renderAnswer(value: unknown): string {
  if (!isRecord(value) || typeof value.answer !== 'string') return jsonBlock(value)
  const { answer, ...rest } = value
  const blocks = [answer.trim()]
  for (const [field, title, line] of LISTS) {
    const items = rest[field]
    if (!Array.isArray(items)) continue
    if (items.length) blocks.push([`**${title}**`, ...items.map((item) => `- ${line(item)}`)].join('\n'))
    delete rest[field]
  }
  const confidence = confidenceOf(value)
  if (confidence) {
    blocks.push(`Confidence: ${confidence}`)
    delete rest.confidence
  }
  if (Object.keys(rest).length) blocks.push(jsonBlock(rest))
  return blocks.join('\n\n')
}

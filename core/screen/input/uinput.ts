/** Steps as the events of a keyboard with the US layout and of a pointer; play-uinput.py sends them. */
import { parseKeys } from './keys.ts'
import { type InputStep, PAUSES } from './plan.ts'

type UinputOp =
  | [op: 'k', code: number, isDown: number]
  | [op: 'b', code: number, isDown: number, nx: number, ny: number]
  | [op: 'a', nx: number, ny: number]
  | [op: 'w', notches: number]
  | [op: 's', ms: number]

const BUTTONS = { left: 0x110, right: 0x111, middle: 0x112 }

/** What a key types without Shift and with it. Letters need no entry. */
const CHARACTERS: Record<string, string> = {
  ...Object.fromEntries(Array.from(')!@#$%^&*(', (shifted, digit) => [digit, `${digit}${shifted}`])),
  space: ' ',
  enter: '\n',
  tab: '\t',
  backspace: '\b',
  minus: '-_',
  equals: '=+',
  comma: ',<',
  period: '.>',
  slash: '/?',
  semicolon: ';:',
  quote: '\'"',
  backquote: '`~',
  leftbracket: '[{',
  rightbracket: ']}',
  backslash: '\\|',
}

export const uinputOps = (steps: InputStep[]): UinputOp[] => steps.flatMap(opsOf)

function opsOf(step: InputStep): UinputOp[] {
  switch (step.op) {
    case 'key':
      return [['k', step.key.linux, Number(step.down)]]
    case 'button':
      return [['b', BUTTONS[step.button], Number(step.down), step.nx, step.ny]]
    case 'text':
      return [...step.text.replaceAll('\r', '')].flatMap((one) => [
        ...type(one),
        ['s', one === '\t' ? PAUSES.tab : PAUSES.character],
      ])
    case 'move':
      return [['a', step.nx, step.ny]]
    case 'scroll':
      return [['w', step.amount]]
    case 'wait':
      return [['s', step.ms]]
  }
}

function type(character: string): UinputOp[] {
  if (/[a-z]/.test(character)) return tap(character)
  if (/[A-Z]/.test(character)) return tap(`shift+${character}`)
  const key = Object.keys(CHARACTERS).find((key) => CHARACTERS[key].includes(character))
  if (key) return tap(CHARACTERS[key].startsWith(character) ? key : `shift+${key}`)
  // GTK and IBus take any other character by its number.
  return ['ctrl+shift+u', ...character.codePointAt(0)!.toString(16), 'space'].flatMap(tap)
}

function tap(combo: string): UinputOp[] {
  const codes = parseKeys(combo).map(({ linux }) => linux)
  return [
    ...codes.map((code): UinputOp => ['k', code, 1]),
    ...codes.toReversed().map((code): UinputOp => ['k', code, 0]),
  ]
}

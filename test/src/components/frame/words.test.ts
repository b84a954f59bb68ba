import { expect, test } from 'vitest'
import type { ApprovalRequest } from '../../../../common/approvals.ts'
import { detailOf } from '../../../../src/components/frame/approvals/words.ts'

test.each([
  ['what follows many empty lines', `ls${'\n'.repeat(61)}touch x`, 'ls\n[60 empty lines]\ntouch x'],
  ['lines of blanks', `ls\n${' \t\u2800\r\n'.repeat(9)}touch x`, 'ls\n[9 empty lines]\ntouch x'],
  ['other line breaks', `ls${'\u2028'.repeat(10)}touch x`, 'ls\n[9 empty lines]\ntouch x'],
  ['what follows many blanks', `ls #${'\u00a0'.repeat(4000)}\ntouch x`, 'ls # [4000 blanks] \ntouch x'],
  ['lines of unseen signs', `ls${'\n\u200d\u115f'.repeat(61)}\ntouch x`, 'ls\n[61 empty lines]\ntouch x'],
  ['a few empty lines as they are', 'a\n\n\nb\n\nc', 'a\n\n\nb\n\nc'],
  ['signs that turn the text', 'a\u202eb', 'a[U+202E]b'],
])('a card shows %s', (_, summary, shown) => expect(detailOf({ summary } as ApprovalRequest)).toBe(shown))

import { CheckButton, VerificationNote, VerifyChoice } from '../components/verification/entries.tsx'
import { choices } from '../slots/composer.ts'
import { answerMarks, answerNotes } from '../slots/messages.ts'

answerMarks.add(200, CheckButton)
answerNotes.add(100, VerificationNote)
choices.add(1900, VerifyChoice)

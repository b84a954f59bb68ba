/** What features add to the messages themselves. Each view may draw nothing. */
import type { ComponentType } from 'react'
import type { AssistantMessage, UserMessage } from '../../../../common/chats/messages.ts'

export interface QuestionProps {
  message: UserMessage
  chatId: string
}

export interface AnswerProps {
  message: AssistantMessage
  chatId: string
  /** It is the newest message. */
  isLast: boolean
}

/** Icon buttons below a question. */
export const questionActions: ComponentType<QuestionProps>[] = []

/** Beside the name of the model. */
export const answerMarks: ComponentType<AnswerProps>[] = []
/** Between the text of an answer and its buttons. */
export const answerNotes: ComponentType<AnswerProps>[] = []
/** Icon buttons below an answer that has ended. */
export const answerActions: ComponentType<AnswerProps>[] = []

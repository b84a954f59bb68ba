import { useEffect, useMemo } from 'react'
import { lastQuestions, mentionedPeople } from '../../../common/people/mentioned.ts'
import type { BarProps } from '../../slots/bars.ts'
import { useShownChat } from '../../store/pane-hooks.ts'
import { useAppStore } from '../../store/store.ts'
import './people-strip.css'

/** Whom the last questions name, among those the assistant knows. */
export function RememberedPeopleStrip({ chatId }: BarProps) {
  const people = useAppStore((state) => state.people)
  const question = useShownChat(chatId, ({ messages }) => messages.findLast(({ role }) => role === 'user'))
  const named = useMemo(() => {
    const chat = question && useAppStore.getState().paneChats[chatId!]
    return chat ? mentionedPeople(people, lastQuestions(chat.messages)) : []
  }, [people, question, chatId])
  const { refreshPeople, setSelectedPerson, setUi } = useAppStore.getState()

  // Members of an organisation get no event when the assistant has met somebody new.
  const questionId = question?.id
  useEffect(() => {
    if (questionId && useAppStore.getState().web) void refreshPeople()
  }, [questionId, refreshPeople])

  if (!named.length) return null
  const open = (id?: string) => {
    if (id) setSelectedPerson(id)
    setUi({ right: 'people' })
  }
  return (
    <section className="actions gap-y-1 note people-strip" aria-label="Remembered people in this chat">
      Remembered people in this chat:
      {named.map(({ id, displayName }) => (
        <button
          key={id}
          type="button"
          className="chip"
          aria-label={`Open ${displayName} in People panel`}
          onClick={() => open(id)}
        >
          {displayName}
        </button>
      ))}
      <button type="button" className="link" onClick={() => open()}>
        Open People panel
      </button>
    </section>
  )
}

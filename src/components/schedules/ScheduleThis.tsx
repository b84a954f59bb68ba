import { CalendarClock } from 'lucide-react'
import { localDate } from '../../../common/dates.ts'
import { timingOfMessage } from '../../../common/schedules/phrases.ts'
import { comingRun } from '../../../common/schedules/schedule.ts'
import { useAppStore } from '../../store/store.ts'
import { ToolButton } from '../composer/controls/ToolButton.tsx'
import { useComposer, useTyped } from '../composer/state.ts'
import { bringIntoView } from '../widgets/in-view.ts'
import { useWork } from '../widgets/work.ts'
import { formatScheduleTime } from './times.ts'

const scheduleWords =
  /every (other |second )?(week|(mon|tues|wednes|thurs|fri|satur|sun)?day)|tomorrow|monthly|\b(in|every) \d+ (minute|hour|day|week)/i
const TITLE_LENGTH = 80

/** Makes a schedule of what is typed, when that names a time. What is typed in a private chat is stored nowhere. */
export function ScheduleThis() {
  const { options, isPrivate, ensureChat } = useComposer()
  const text = useTyped()
  const { busy, run } = useWork()
  if (isPrivate || !scheduleWords.test(text)) return null

  async function scheduleFromDraft() {
    const { saveSchedule, setUi, toast } = useAppStore.getState()
    const prompt = text.trim()
    const { title: when, ...timing } = timingOfMessage(prompt)
    const schedule = await saveSchedule({
      title: prompt.slice(0, TITLE_LENGTH),
      prompt,
      kind: 'chat',
      ...timing,
      chatId: await ensureChat(),
      toolsOn: options.toolsOn,
    })
    const next = comingRun(schedule)
    toast(`Schedule created: ${when}. Next run: ${formatScheduleTime(next, schedule.timezone)}`, 'ok')
    setUi({ right: 'schedule', scheduleDate: localDate(next ?? undefined) })
  }

  return (
    <ToolButton
      // The button is the last of a row that scrolls sideways where the chat is narrow.
      ref={bringIntoView}
      icon={CalendarClock}
      className="text-accent"
      label="Schedule this message"
      title="Create a scheduled task from this message"
      aria-busy={!!busy}
      onClick={() => run('schedule', scheduleFromDraft)}
    >
      {/* In a narrower box the words would push Send into a row of its own. */}
      <span className="@max-[48rem]:hidden">Schedule this</span>
    </ToolButton>
  )
}

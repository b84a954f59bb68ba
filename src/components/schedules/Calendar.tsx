import { ChevronLeft, ChevronRight, Download, Upload } from 'lucide-react'
import { useMemo } from 'react'
import { localDate, monthOf } from '../../../common/dates.ts'
import type { CalendarOccurrence } from '../../../common/schedules/schedule.ts'
import { defaultTimezone } from '../../../common/schedules/zones.ts'
import { MINUTE } from '../../../common/time.ts'
import { api } from '../../api/client.ts'
import { useAppStore } from '../../store/store.ts'
import { ActionButton, IconButton } from '../widgets/buttons.tsx'
import { download } from '../widgets/download.ts'
import { FileButton } from '../widgets/FileButton.tsx'
import { Select } from '../widgets/fields.tsx'
import { useNow } from '../widgets/hooks.ts'
import { toastFailure } from '../widgets/toast-failure.ts'
import { useEventsOn } from './events-on.ts'
import { byDateOf, type CalendarView, datesShown, headingOf, turned, weekdayOf, withoutPast } from './grid.ts'
import { importNews } from './import-news.ts'
import { KIND_LOOKS } from './kinds.ts'
import { formatScheduleTime, useOverlaps } from './times.ts'

/** Milliseconds for a message of several sentences. */
const DOUBTS_TIME = 15_000

const VIEW_OPTIONS = [
  { value: 'week', label: 'Week' },
  { value: 'month', label: 'Month' },
]

interface CalendarProps {
  view: CalendarView
  /** A date in the week or month that is shown. */
  shown: string
  onView(view: CalendarView): void
  onShow(date: string): void
  onEdit(scheduleId: string): void
}

export function Calendar({ view, shown, onView, onShow, onEdit }: CalendarProps) {
  const today = localDate(useNow(true, MINUTE))
  const dates = datesShown(view, shown)
  const events = useEventsOn(dates, today)
  const schedules = useAppStore((state) => state.schedules)
  const [first, last] = [dates[0], dates.at(-1)!]
  const byDate = useMemo(
    () => byDateOf(withoutPast(events, schedules), first, last),
    [events, schedules, first, last],
  )
  const isOverlapping = useOverlaps(events)
  const move = (isNext: boolean) => onShow(turned(view, shown, isNext))

  return (
    <>
      <div className="actions justify-between gap-1 schedules-bar">
        <div className="actions gap-1" data-steps>
          <IconButton icon={ChevronLeft} className="flip" label="Previous" onClick={() => move(false)} />
          <IconButton icon={ChevronRight} className="flip" label="Next" onClick={() => move(true)} />
          <ActionButton size="sm" onClick={() => onShow(localDate())}>
            Today
          </ActionButton>
          <h3 aria-live="polite">{headingOf(view, shown)}</h3>
        </div>
        <div className="actions gap-1">
          <Select
            label="Calendar view"
            options={VIEW_OPTIONS}
            value={view}
            onChange={(view) => onView(view as CalendarView)}
          />
          <ActionButton
            size="sm"
            variant="ghost"
            icon={Download}
            aria-label="Export calendar as .ics"
            onClick={() => toastFailure(exportFile())}
          >
            Export .ics
          </ActionButton>
          <FileButton
            variant="ghost"
            icon={Upload}
            aria-label="Import .ics file"
            accept=".ics,text/calendar"
            onFile={(file) => toastFailure(importFile(file))}
          >
            Import .ics
          </FileButton>
        </div>
      </div>
      <p className="note">
        Events, reminders and scheduled runs together. Hatched chips overlap another run at the same time
        (both still run).
      </p>
      <ol className="card schedules-grid" data-view={view}>
        {dates.map((date) => (
          <li
            key={date}
            aria-current={date === today ? 'date' : undefined}
            className={view === 'month' && monthOf(date) !== monthOf(shown) ? 'schedules-outside' : undefined}
          >
            <time dateTime={date}>
              {weekdayOf(date)} <b>{Number(date.slice(-2))}</b>
            </time>
            <div>
              {byDate.get(date)?.map((event) => (
                <Chip
                  key={event.id}
                  event={event}
                  isOverlapping={!event.isAllDay && isOverlapping(event.at)}
                  onClick={() => onEdit(event.scheduleId)}
                />
              ))}
            </div>
          </li>
        ))}
      </ol>
    </>
  )
}

interface ChipProps {
  event: CalendarOccurrence
  isOverlapping: boolean
  onClick(): void
}

function Chip({ event, isOverlapping, onClick }: ChipProps) {
  const { kind, title, at, isAllDay, status } = event
  const { label, tone, icon: Icon } = KIND_LOOKS[kind]
  // Whatever zone it was made for, it stands among the hours of one's own day.
  const when = isAllDay ? 'all day' : formatScheduleTime(at)
  const paused = status === 'paused' ? ', paused' : ''
  const name = `${label}: ${title}${isAllDay ? ', ' : ' at '}${when}${paused}`
  return (
    <button
      type="button"
      className={`schedules-chip ${isOverlapping ? 'schedules-overlap' : ''}`}
      data-tone={tone}
      data-all-day={isAllDay}
      data-paused={!!paused}
      aria-label={name}
      title={`${name} (${defaultTimezone()})`}
      onClick={onClick}
    >
      {/* Only the time stands here: the cell shows the date. */}
      <small>
        <Icon />
        {!isAllDay && when.split(', ').at(-1)}
      </small>{' '}
      <span>{title}</span>
    </button>
  )
}

const exportFile = async () =>
  download('brennic-schedule.ics', await api<string>('/api/calendar.ics'), 'text/calendar')

/** Many a town writes its calendar of collection days as older Windows programs do. */
function decoded(bytes: ArrayBuffer): string {
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes)
  } catch {
    return new TextDecoder('windows-1252').decode(bytes)
  }
}

async function importFile(file: File): Promise<void> {
  const { importCalendar, undoImport, offerUndo, toast } = useAppStore.getState()
  const text = decoded(await file.arrayBuffer())
  if (!/^BEGIN:VCALENDAR/im.test(text))
    throw new Error(`${file.name} is not a calendar file. Choose one that ends in .ics.`)
  const found = await importCalendar(text)
  const isDoubtful = found.onlyOnce.length + found.unknownZone.length > 0
  const kind = isDoubtful ? 'info' : 'ok'
  const time = isDoubtful ? DOUBTS_TIME : undefined
  if (found.schedules.length) offerUndo(importNews(found), () => undoImport(found), { kind, time })
  else toast(importNews(found), kind, { time })
}

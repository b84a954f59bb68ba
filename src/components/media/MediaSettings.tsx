import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { errorText } from '../../../common/errors.ts'
import { type MediaChoices, mediaSettings } from '../../../common/media/choices.ts'
import { EDGE, SECONDS, STYLES, sizeFor } from '../../../common/media/formats.ts'
import type { MediaPcStatus } from '../../../common/media/jobs.ts'
import type { Settings } from '../../../common/settings.ts'
import { api } from '../../api/client.ts'
import { useAppStore } from '../../store/store.ts'
import { ToolSelect } from '../composer/controls/ToolSelect.tsx'
import { optionsOf, Switcher } from '../widgets/fields.tsx'
import { StatusDot } from '../widgets/marks.tsx'
import { mediaAspects } from './options.ts'
import { EDGE_STEP, possible } from './panel-limits.ts'
import { readiness } from './readiness.ts'
import './media.css'

const SAVE_AFTER = 500

const KINDS = optionsOf({ photo: 'Photo', video: 'Video' })
const STRENGTHS = optionsOf({ subtle: 'Edit: Subtle', strong: 'Edit: Strong' })

/** What Direct to media and the chat's model order from the media PC, within what that can do. */
export function MediaSettings() {
  const { settings } = useAppStore.getState()
  const [wanted, setWanted] = useState(() => mediaSettings(settings?.mediaDefaults))
  const [strength, setStrength] = useState(settings?.mediaEditDefaults?.strength ?? 'subtle')
  const status = useStatus()
  const want = (change: { [Field in keyof MediaChoices]?: unknown }) =>
    setWanted(mediaSettings({ ...wanted, ...change }))

  const { kind, style, aspect, refine } = wanted
  const { longEdge, edgeLimit, seconds, lengthLimit } = possible(wanted, status?.limits)
  const [width, height] = sizeFor({ aspect, longEdge })
  const [line, isBad] = readiness(status, kind)
  useSaved({
    mediaDefaults: { kind, style, aspect, longEdge, seconds, engine: 'flux', refine },
    mediaEditDefaults: { strength, aspect },
  })

  return (
    <fieldset className="stack in-box media-settings" aria-label="Media settings">
      <div className="actions gap-y-1">
        <Switcher
          label="Photo or video"
          value={kind}
          options={KINDS}
          onChange={(kind) => want({ kind, aspect: undefined, longEdge: undefined })}
        />
        <Switcher
          label="Look"
          value={style}
          options={optionsOf(STYLES)}
          onChange={(style) => want({ style })}
        />
        <ToolSelect
          label="Shape"
          value={aspect}
          options={optionsOf(mediaAspects)}
          onChange={(aspect) => want({ aspect })}
        />
        <label
          className="composer-tool"
          title="On: a prompt writer on this PC, if there is one, refines your words for Direct. Off: exactly what you typed goes to the media PC."
        >
          <input type="checkbox" checked={refine} onChange={() => want({ refine: !refine })} />
          Refine prompt
        </label>
        <ToolSelect label="Edit strength" value={strength} options={STRENGTHS} onChange={setStrength} />
      </div>
      <div className="actions gap-y-1">
        <RangeRow
          label="Resolution"
          text={`${width} × ${height} · max ${edgeLimit}`}
          range={{ value: longEdge, min: EDGE.least, max: edgeLimit, step: EDGE_STEP }}
          onChange={(longEdge) => want({ longEdge })}
        />
        {kind === 'video' && (
          <RangeRow
            label="Length"
            text={`${seconds} s · max ${lengthLimit} s`}
            range={{ value: seconds, min: SECONDS.least, max: lengthLimit, step: 1 }}
            onChange={(seconds) => want({ seconds })}
          />
        )}
      </div>
      <p className="note" role="status">
        <StatusDot tone={!status ? 'off' : isBad ? 'warn' : 'ok'} />
        {line}
      </p>
    </fieldset>
  )
}

interface RangeRowProps {
  label: string
  /** The value in words. */
  text: string
  range: { value: number; min: number; max: number; step: number }
  onChange(value: number): void
}

const RangeRow = ({ label, text, range, onChange }: RangeRowProps) => (
  <label className="media-range">
    {label}
    <input
      type="range"
      {...range}
      aria-label={label}
      aria-valuetext={text}
      onChange={(event) => onChange(Number(event.target.value))}
    />
    <span dir="ltr">{text}</span>
  </label>
)

function useStatus(): MediaPcStatus | undefined {
  const [status, setStatus] = useState<MediaPcStatus>()
  useEffect(() => {
    api<MediaPcStatus>('/api/media/status').then(setStatus, (error) =>
      setStatus({ reachable: false, engines: null, note: errorText(error) }),
    )
  }, [])
  return status
}

/** Saves a moment after the last change, and at once when the panel closes before that. */
function useSaved(patch: Partial<Settings>): void {
  const shown = JSON.stringify(patch)
  const saved = useRef(shown)
  const save = useEffectEvent(() => {
    if (saved.current === shown) return
    saved.current = shown
    const { saveSettings, toast } = useAppStore.getState()
    saveSettings(patch).catch((error) => {
      saved.current = ''
      toast(`Media settings were not saved: ${errorText(error)}`, 'bad')
    })
  })
  useEffect(() => {
    if (saved.current === shown) return
    const timer = setTimeout(save, SAVE_AFTER)
    return () => clearTimeout(timer)
  }, [shown])
  useEffect(() => () => save(), [])
}

import { Check } from 'lucide-react'
import { type CSSProperties, useState } from 'react'
import type { FileMeta } from '../../../common/files.ts'
import { countNoun } from '../../../common/text.ts'
import { fileUrl } from '../../api/launch.ts'
import { ActionButton } from '../widgets/buttons.tsx'
import { Badge } from '../widgets/marks.tsx'
import { SaveLink } from './SaveLink.tsx'

const HALF = 50

interface VariationCompareProps {
  edit: { variations?: FileMeta[]; sourceFile?: { id: string }; parentFileId?: string; prompt?: string }
  onEditSource?(fileId: string): void
}

/** The results of one edit, each against the picture that it was made from. */
export function VariationCompare({ edit, onEditSource }: VariationCompareProps) {
  const { variations = [], sourceFile, parentFileId, prompt } = edit
  const [chosen, choose] = useState(0)
  const [finalId, setFinalId] = useState<string>()
  const index = Math.min(chosen, variations.length - 1)
  const shown = variations[index]
  if (!shown) return null
  return (
    <div className="stack media-compare">
      <header className="actions">
        <span className="note">
          {countNoun(variations.length, 'variation')}
          {parentFileId && ` · edited from ${parentFileId}`}
        </span>
        <div className="actions">
          {onEditSource && (
            <ActionButton
              size="sm"
              aria-label="Edit this variation again"
              onClick={() => onEditSource(shown.id)}
            >
              Edit again
            </ActionButton>
          )}
          {shown.id === finalId ? (
            <Badge tone="ok">
              <Check /> Final saved
            </Badge>
          ) : (
            <ActionButton
              size="sm"
              aria-label="Make this variation final"
              onClick={() => setFinalId(shown.id)}
            >
              Make final
            </ActionButton>
          )}
        </div>
      </header>
      {sourceFile && <BeforeAfter beforeId={sourceFile.id} afterId={shown.id} number={index + 1} />}
      <div className="actions">
        {variations.map(({ id }, at) => (
          <button
            key={id}
            type="button"
            className="thumbnail media-variation"
            aria-label={`Variation ${at + 1}`}
            aria-pressed={at === index}
            onClick={() => choose(at)}
          >
            <img src={fileUrl(id)} alt="" loading="lazy" />
            {id === finalId && <Check />}
          </button>
        ))}
        <SaveLink file={shown} />
        <ActionButton
          size="sm"
          variant="ghost"
          aria-label="Discard selection"
          disabled={!finalId}
          onClick={() => setFinalId(undefined)}
        >
          Discard
        </ActionButton>
      </div>
      {prompt && <p className="note">Prompt: {prompt}</p>}
    </div>
  )
}

function BeforeAfter({ beforeId, afterId, number }: { beforeId: string; afterId: string; number: number }) {
  const [share, setShare] = useState(HALF)
  return (
    // A picture has the same left and right in every language.
    <div className="media-before-after" dir="ltr">
      <div style={{ '--share': `${share}%` } as CSSProperties}>
        <img className="media-made" src={fileUrl(afterId)} alt={`Edited variation ${number}`} />
        {/* biome-ignore lint/a11y/noRedundantAlt: nobody knows what it shows */}
        <img src={fileUrl(beforeId)} alt="Original image" />
        <i />
        <span>Before</span>
        <span>After</span>
      </div>
      <label className="media-range">
        Before / after
        <input
          type="range"
          aria-label="Before after compare"
          value={share}
          onChange={(event) => setShare(Number(event.target.value))}
        />
      </label>
    </div>
  )
}

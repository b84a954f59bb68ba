import { Attach } from '../components/composer/controls/Attach.tsx'
import { Effort } from '../components/composer/controls/Effort.tsx'
import { MakeFile } from '../components/composer/controls/MakeFile.tsx'
import { ReplyLanguage } from '../components/composer/controls/ReplyLanguage.tsx'
import { Tools } from '../components/composer/controls/Tools.tsx'
import { intoOutbox } from '../components/composer/offline.ts'
import { PendingFiles } from '../components/composer/PendingFiles.tsx'
import { PendingQuote } from '../components/composer/PendingQuote.tsx'
import {
  keysHint,
  languageHint,
  noToolsHint,
  queueHint,
  queuePlaceholder,
  unseenPictureHint,
  waitingHint,
} from '../components/composer/wordings.ts'
import { choices, composerPanels, controls, hints, placeholders, waysOfSending } from '../slots/composer.ts'

controls.add(100, Attach)
controls.add(500, Tools)
controls.add(1600, MakeFile)
choices.add(2000, Effort)
choices.add(2100, ReplyLanguage)

composerPanels.aboveBox.add(100, { view: PendingFiles })
composerPanels.aboveBox.add(300, { view: PendingQuote })

hints.add(50, waitingHint)
hints.add(400, languageHint)
hints.add(500, queueHint)
hints.add(540, unseenPictureHint)
hints.add(550, noToolsHint)
hints.add(600, keysHint)

placeholders.add(200, queuePlaceholder)
placeholders.add(300, (_composer, _state, t) => t('messagePlaceholder'))

waysOfSending.add(100, intoOutbox)

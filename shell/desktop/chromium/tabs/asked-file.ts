import type { Protocol } from 'devtools-protocol'
import type { PageFile } from '../../../../core/browser/browser.ts'
import type { Session } from '../protocol.ts'
import { putIntoField } from './file-field.ts'
import type { Frames } from './frames.ts'

/**
 * The field for which the page has asked for a file since the last press. Many pages make it only then, and put
 * it nowhere into their document.
 */
export class AskedFile {
  #field?: Promise<{ session: Session; objectId?: string }>
  #noDialogs = false
  readonly #frames: Frames

  constructor(frames: Frames) {
    this.#frames = frames
  }

  /** Each process that holds a part of the page asks for itself. */
  follow(session: Session): Promise<void> {
    session.on('Page.fileChooserOpened', (event) => {
      this.#field = event.backendNodeId ? this.#hold(event) : undefined
      this.#field?.catch(() => {})
    })
    return this.#tell(session)
  }

  /** With `true`, the page asks here alone, and no dialog opens. */
  keepDialogsShut(noDialogs: boolean): void {
    this.#noDialogs = noDialogs
    for (const session of this.#frames.sessions.values()) this.#tell(session).catch(() => {})
  }

  #tell = (session: Session) =>
    session.send('Page.setInterceptFileChooserDialog', { enabled: this.#noDialogs })

  async #hold({ frameId, backendNodeId }: Protocol.Page.FileChooserOpenedEvent) {
    const { session, contextId: executionContextId } = await this.#frames.world(frameId)
    const { object } = await session.send('DOM.resolveNode', { backendNodeId, executionContextId })
    return { session, objectId: object.objectId }
  }

  forget(): void {
    this.#field = undefined
  }

  /** False when there is none. */
  async give(file: string | PageFile): Promise<boolean> {
    const field = await this.#field?.catch(() => undefined)
    this.forget()
    if (!field?.objectId) return false
    await putIntoField(field.session, field.objectId, file)
    return true
  }
}

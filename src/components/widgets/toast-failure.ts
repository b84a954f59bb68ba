import { errorText } from '../../../common/errors.ts'
import { useAppStore } from '../../store/store.ts'

/**
 * For what a click starts: a failure is told in a toast.
 *
 *     onClick={() => toastFailure(toggleBookmark(chatId, id))}
 *
 * Gives whether it succeeded.
 */
export async function toastFailure(work: Promise<unknown>): Promise<boolean> {
  try {
    await work
    return true
  } catch (error) {
    useAppStore.getState().toast(errorText(error), 'bad')
    return false
  }
}

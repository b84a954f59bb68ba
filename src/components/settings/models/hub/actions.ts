import type { ModelDownload } from '../../../../../common/models/local-models.ts'
import { api, post } from '../../../../api/client.ts'
import { useAppStore } from '../../../../store/store.ts'
import { toastFailure } from '../../../widgets/toast-failure.ts'
import { useWork } from '../../../widgets/work.ts'

export type HubActions = ReturnType<typeof useHubActions>

/** What can be done on one server. Each tells its own failure, and reloads when it succeeds. */
export function useHubActions(server: string, reload: () => Promise<void>) {
  const { busy, run } = useWork()
  const { toast, setModel, refreshModels, refreshStatus } = useAppStore.getState()
  const act = (name: string, work: () => Promise<unknown>) => run(name, () => work().then(reload))

  return {
    /** Downloads and choices wait for nothing; the others run one at a time. */
    busy,
    download(model: string) {
      // The toast comes first, so that it never covers the word of a quick failure.
      toast(`Downloading ${model}…`, 'info')
      return toastFailure(post('/api/localmodels/pull', { server, model }).then(reload))
    },
    async choose(id: string) {
      if (await toastFailure(setModel({ provider: 'local', id, server }))) toast(`Now using ${id}`, 'ok')
    },
    cancel: ({ id }: ModelDownload) => act('cancel', () => post('/api/localmodels/cancel', { id })),
    unload: (model: string) => act('unload', () => post('/api/localmodels/unload', { server, model })),
    remove: (name: string) =>
      act('delete', () =>
        api(`/api/localmodels/${encodeURIComponent(name)}?server=${encodeURIComponent(server)}`, {
          method: 'DELETE',
        }),
      ),
    startService: () =>
      act('start', async () => {
        await post('/api/local/start')
        toast('Local AI is running', 'ok')
        void refreshStatus()
        void refreshModels()
      }),
  }
}

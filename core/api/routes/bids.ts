import type { App } from '../../../common/app.ts'
import type { BidWithFiles } from '../../../common/bids.ts'
import { found } from '../../../common/errors.ts'
import { readFiles } from '../../bids/output.ts'
import { bidState } from '../../bids/run.ts'
import type { Routes } from '../route.ts'

export function registerBidRoutes({ open }: Routes, app: App): void {
  open('GET', '/api/bids/:id', async ({ params, owner }): Promise<BidWithFiles> => {
    const run = found(await app.bids.find(params.id, owner))
    return { ...bidState(run), files: await readFiles(run) }
  })
}

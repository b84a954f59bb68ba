import type { App } from '../../../common/app.ts'
import { visible } from '../../../common/owners.ts'
import { is } from '../../../common/shape.ts'
import type { Routes } from '../route.ts'

const TEXT = is.orNull(is.text)
const CHANGE = { text: is.plain, dueHint: is.plain, dueAt: is.plain, status: is.plain }
const NEW_TASK = {
  ...CHANGE,
  chatId: TEXT,
  projectId: TEXT,
  sourceMsgId: TEXT,
  sourceQuote: TEXT,
  confidence: is.plain,
}
const UNTIL = { dueAt: is.plain, dueHint: is.plain, when: is.plain }

export function registerTaskRoutes({ open }: Routes, { tasks }: App): void {
  const own = (id: string, owner?: string) => visible(tasks.get(id), owner).id

  open('GET', '/api/tasks', ({ query, owner }) => {
    const [chatId, projectId, status, when] = ['chatId', 'projectId', 'status', 'when'].map((name) =>
      query.get(name),
    )
    return {
      tasks: tasks.list({ chatId, projectId, status, when, owner }),
      counts: tasks.counts(owner, chatId),
    }
  })

  open('POST', '/api/tasks', NEW_TASK, ({ body, who }) =>
    tasks.addByHand({
      ...body,
      owner: who?.user,
      status: body.status === 'suggested' ? 'suggested' : 'open',
    }),
  )

  open('POST', '/api/tasks/:id', CHANGE, ({ params: { id }, body, owner }) =>
    tasks.update(own(id, owner), body),
  )
  open('POST', '/api/tasks/:id/accept', ({ params: { id }, owner }) => tasks.accept(own(id, owner)))
  open('POST', '/api/tasks/:id/complete', ({ params: { id }, owner }) => tasks.complete(own(id, owner)))
  open('POST', '/api/tasks/:id/dismiss', ({ params: { id }, owner }) => tasks.dismiss(own(id, owner)))

  open('POST', '/api/tasks/:id/snooze', UNTIL, ({ params: { id }, body, owner }) => {
    const task = tasks.snooze(own(id, owner), body)
    if (!task) throw new Error('Give a due date: today, tomorrow, a weekday, or YYYY-MM-DD.')
    return task
  })

  open('DELETE', '/api/tasks/:id', ({ params: { id }, owner }) => {
    tasks.dismiss(own(id, owner))
    return { ok: true }
  })
}

import type { App } from '../../../common/app.ts'
import { is } from '../../../common/shape.ts'
import { asText } from '../../../common/text.ts'
import { TRACK_FIELDS } from '../../tutor/fields.ts'
import type { Routes } from '../route.ts'

const NEW_TRACK = { ...TRACK_FIELDS, owner: is.orNull(is.text), org: is.orNull(is.text), plan: is.plain }
const ANSWER = {
  conceptId: is.plain,
  concept: is.plain,
  answer: is.plain,
  expected: is.plain,
  correct: is.plain,
}

export function registerTutorRoutes({ open }: Routes, { tutor }: App): void {
  open('GET', '/api/tutor/tracks', ({ who }) => ({ tracks: tutor.list(who) }))
  open('GET', '/api/tutor/due', ({ who }) => ({ due: tutor.due(who) }))

  open('POST', '/api/tutor/tracks', NEW_TRACK, ({ body, who }) => {
    const track = tutor.create(who, body)
    return body.plan === false ? track : tutor.generatePlan(track.id)
  })

  open('PATCH', '/api/tutor/tracks/:id', TRACK_FIELDS, ({ params: { id }, body, who }) =>
    tutor.update(id, who, body),
  )

  open('DELETE', '/api/tutor/tracks/:id', ({ params: { id }, who }) => {
    tutor.remove(id, who)
    return { ok: true }
  })

  open('POST', '/api/tutor/tracks/:id/quiz', { count: is.plain }, ({ params: { id }, body, who }) =>
    tutor.generateQuiz(tutor.assertVisible(id, who).id, body.count),
  )

  open('POST', '/api/tutor/tracks/:id/answer', ANSWER, ({ params: { id }, body, who }) => {
    const { conceptId, concept, answer, expected, correct } = body
    tutor.assertVisible(id, who)
    return tutor.grade(id, asText(conceptId || concept), asText(answer), { expected, correct })
  })
}

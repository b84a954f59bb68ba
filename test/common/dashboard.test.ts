import { expect, test } from 'vitest'
import {
  defaultLayout,
  getDashboardLayout,
  normalizeDashboardLayout,
  validateDashboardLayout,
} from '../../common/dashboard.ts'

test('a layout is completed', () => {
  const order = ['usage', 'continue', 'live', 'needs', 'projects', 'prompts', 'system']
  expect(validateDashboardLayout({ order: ['usage', 'usage'] })).toEqual({
    ok: true,
    layout: { ...defaultLayout(), order },
  })
  const given = {
    layout: { layout: ['usage'], hidden: ['live', 'live'], sizes: { usage: 'wide', live: '1x' } },
  }
  expect(validateDashboardLayout(given)).toMatchObject({
    layout: { order, hidden: ['live'], sizes: { usage: 2, live: 1, prompts: 2 } },
  })
})

test('a wrong layout is refused, and reads as the default once it is stored', () => {
  for (const [body, error] of [
    ['usage', 'dashboard layout must be an object'],
    [{ order: 'usage' }, 'order must be an array of widget ids'],
    [{ hidden: 'usage' }, 'hidden must be an array of widget ids'],
    [{ sizes: [] }, 'sizes must be an object'],
    [{ order: ['calendar'] }, 'unknown widget id: calendar'],
    [{ hidden: ['constructor'] }, 'unknown widget id: constructor'],
    [{ sizes: { live: 3, calendar: 1 } }, 'bad size for widget live: must be 1 or 2 (1x/2x)'],
  ]) {
    expect(validateDashboardLayout(body)).toEqual({ ok: false, error })
    expect(getDashboardLayout(body)).toEqual(defaultLayout())
  }
})

test('a person has a layout of their own, or the common one', () => {
  const stored = {
    hidden: ['live'],
    layoutsByOwner: { 'a@b.c': { hidden: ['usage'] }, 'd@e.f': { order: 5 } },
  }
  const hidden = (owner?: string) => getDashboardLayout(stored, owner).hidden
  expect([hidden(), hidden('a@b.c'), hidden('d@e.f'), hidden('x@y.z')]).toEqual([
    ['live'],
    ['usage'],
    [],
    ['live'],
  ])
})

test('for the screen, what is wrong in a layout is dropped and the rest is kept', () => {
  expect(normalizeDashboardLayout('wide')).toEqual(defaultLayout())
  const sizes = { usage: 2, live: 3, needs: '2x', calendar: 1 }
  expect(
    normalizeDashboardLayout({ order: ['usage', 'calendar', 'usage'], hidden: ['live', 7, 'live'], sizes }),
  ).toEqual({
    version: 1,
    order: ['usage', 'continue', 'live', 'needs', 'projects', 'prompts', 'system'],
    sizes: { ...defaultLayout().sizes, usage: 2 },
    hidden: ['live'],
  })
})

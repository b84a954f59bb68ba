import { expect, test } from 'vitest'
import { maySee, type Owned, type Viewer } from '../../common/owners.ts'

test.for<[string, Owned, Viewer, shared: boolean, sees: boolean]>([
  ['the host sees all', { owner: 'ann', org: 'a' }, undefined, false, true],
  ['a member sees their own', { owner: 'ann' }, 'ann', false, true],
  ["but not another's", { owner: 'bo' }, 'ann', false, false],
  ["nor the host's", { owner: null }, 'ann', false, false],
  ['shared in the organisation', { owner: 'bo', org: 'a' }, { owner: 'ann', org: 'a' }, true, true],
  ['shared in another one', { owner: 'ann', org: 'b' }, { owner: 'ann', org: 'a' }, true, false],
])('%s', ([, record, viewer, shared, sees]) => expect(maySee(record, viewer, shared)).toBe(sees))

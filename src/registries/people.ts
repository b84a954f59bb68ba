import { RememberedPeopleStrip } from '../components/people/RememberedPeopleStrip.tsx'
import { bars } from '../slots/bars.ts'
import { later } from '../slots/later.ts'
import { panels } from '../slots/panels.ts'

panels.people = {
  view: later(() => import('../components/people/PeoplePanel.tsx'), 'PeoplePanel'),
  width: 640,
}

bars.facts.add(200, RememberedPeopleStrip)

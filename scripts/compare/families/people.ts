/** Whoever is spoken of: what does the model get to know of them? */
import type { Program } from '../program.ts'

const person = (name: string, relationship: string, more = {}, ...facts: string[]) => ({
  name,
  relationship,
  ...more,
  facts,
})
// biome-ignore format: each use is a line
const KNOWN = [
  person('Anna Schmidt', 'sister', { phone: '0151 100' }, 'Allergic to nuts', 'Lives in Kiel', 'Likes tulips'),
  person('Ben Huber', 'friend from school', { phone: '0151 101' }, 'Plays the drums'),
  person('Dr. Meera Patel', 'dentist', { org: 'Smile Dental', phone: '0151 102', email: 'praxis@smile.example' }),
  person('Tom Becker', 'brother', { phone: '0151 103' }, 'Vegetarian', 'Has two cats'),
  person('Lena Becker', 'niece', { phone: '0151 201' }, 'Born in 2015', 'Loves horses'),
  person('Mia Becker', 'niece', { phone: '0151 202' }, 'Born in 2018'),
  person('Franz König', 'landlord', { phone: '0151 104' }, 'Wants the rent by the 3rd'),
  person('Susan Baker', 'boss', { org: 'Acme', email: 'susan@acme.example' }, 'On holiday in July'),
  person('Raj Kumar', 'colleague', { org: 'Acme', email: 'raj@acme.example' }, 'Knows about databases'),
  person('Kim Lee', 'colleague', { org: 'Acme', email: 'kim@acme.example' }),
  person('Paul Wood', 'colleague', { org: 'Acme', email: 'paul@acme.example' }),
  person('Ida Stone', 'colleague', { org: 'Acme', email: 'ida@acme.example' }),
  person('Oma Hilde', 'grandmother', { phone: '0151 105' }, 'Birthday on 12 March'),
  person('Rosa Klein', 'neighbour', { phone: '0151 106' }, 'Has our spare key'),
  person('Mark Lang', 'plumber', { org: 'Lang Sanitär', phone: '0151 107' }),
  person('Ella Fischer', 'daughter', { phone: '0151 203' }, 'Goes to the Bach school', 'Shoe size 34'),
  person('Noah Fischer', 'son', { phone: '0151 204' }, 'Lactose intolerant', 'Shoe size 31'),
  person('Chris Fischer', 'husband', { phone: '0151 108' }, 'Birthday on 3 May'),
  person('Maria Fischer', 'mother-in-law', { phone: '0151 109' }),
  person('Jule Maier', "Ella's teacher", { email: 'maier@school.example' }),
  person('Olaf Berg', "Noah's football coach", { phone: '0151 110' }),
  person('Greta Sommer', 'tax adviser', { org: 'Sommer & Partner', phone: '0151 111' }),
  person('Will Hunter', 'client', { org: 'Hunter Ltd', phone: '0151 112' }, 'Pays late'),
]

// biome-ignore format: each use is a line
const SAID = [
  "What's Anna's number?", 'Call Ben', 'Write to Dr. Patel that I will be late', 'Call the dentist', 'When is Tom free?', "What's my brother's number?",
  'What can my nieces not eat?', 'Presents for Lena and Mia', 'Write to my landlord about the heating', 'Mail Herr König that the rent is paid', 'Write an email to my boss',
  'Ask Raj about the database', 'Who at Acme knows about databases?', 'Send an invitation to all my colleagues', 'Write a mail to everybody at Acme', 'Call grandma', 'What does Oma Hilde want for her birthday?',
  'Ask the neighbour for the key', 'Who has our spare key?', 'The sink leaks, who can I call?', 'Call the plumber', 'Shoes for the kids', 'What shoe size does Ella have?', "Write to Ella's teacher that she is ill",
  "What's the number of Noah's coach?", "What's my husband's number?", 'Dinner for Chris and his mother', 'Call my mother-in-law', 'Ask Frau Sommer about the tax return', 'Ask my tax adviser',
  'Call Becker', 'Write to the Beckers', 'What about Frau Schmidt?', 'Mr Hunter has not paid yet, write him a reminder', 'Write a reminder to Hunter Ltd', 'Will it rain tomorrow?', 'What is a good recipe for apple cake?',
  'Cake for my family, who has an allergy?', 'Who is vegetarian?', 'Who cannot have milk?', 'Birthdays in May', 'Ruf Anna an', 'Wie ist die Nummer von meiner Schwester?', 'Schreib meiner Chefin', 'Schreib Familie Fischer', 'Text Paul and Ida',
  'My sister and her husband come to dinner', 'Buy a wood stove', 'Invite everybody from Acme to my birthday', 'Send Acme the minutes', 'What are the mail addresses of the people at Acme?', 'The baker opens at 7',
]
export const uses = Object.fromEntries(SAID.map((says) => [says, says]))

export async function setUp(program: Program) {
  for (const { facts, ...one } of KNOWN) {
    await program.tool('people_remember', one)
    for (const fact of facts) await program.tool('people_remember', { name: one.name, fact })
  }
}

export async function use(program: Program, says: string) {
  const { requests } = await program.turn(says, ['Fine.'])
  const sent = JSON.stringify(requests[0].body.messages).split('\\n')
  // Of whom the question may mean, the model gets the contact. A few others are told by name alone, those seen last.
  const isTold = (name: string) =>
    sent.some((line) => line.startsWith(`- ${name}`) && line.includes('contact:'))
  const told = KNOWN.map(({ name }) => name).filter(isTold)
  return told.sort().join(', ') || 'nobody'
}

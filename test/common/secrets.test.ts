// biome-ignore-all lint/suspicious/noTemplateCurlyInString: it is code of others
import { expect, test } from 'vitest'
import { hideSecretValues } from '../../common/secrets.ts'
import { worked } from '../work.ts'

test.each([
  'def login(user, password: str) -> bool:',
  'def login(user: str, password: Optional[str] = None, token=None):',
  'login(user, password=pw, token=token)',
  'const { password, token } = req.body; user.password = req.body.password',
  'interface User { password: string; token?: Token | null }',
  'token = next(tokens)',
  'const token = await getToken()',
  'if (token === undefined || password !== confirmPassword) return',
  'tokens.filter(token => token.id === x)',
  'password = os.environ["DB_PASSWORD"]',
  'export PASSWORD=$DB_PASSWORD TOKEN=${TOKEN}',
  'func Login(password string) { token := r.Header.Get("X-Token") }',
  'fn auth(token: &str, kind: TokenKind::Ident)',
  'CREATE TABLE users (password VARCHAR(255) NOT NULL)',
  '<input type="password" name="password" placeholder="Password">',
  'headers: { Authorization: `Bearer ${token}` }',
  'headers = {"Authorization": "Bearer " + token}',
  'api_key = "YOUR_API_KEY"',
  'pad_token="[PAD]", eos_token="</s>"',
  'errors.password = "Password is required"',
  'input("Password: ")\n\nA paragraph.\n\nprint("done")',
  'print("Token: " + x + "!")',
  '{"code":"input(\\"Password: \\")\\nprint(\\"a\\")"}',
  'Run it with the password:\n\n```sh\nls -l\n```\n',
  '**Token:** The smallest unit of a text',
  'Your password is SHA-256 hashed, the password is base64 encoded and at least 8 letters',
  'Give it as --password $PW or --token <token>',
  'max_tokens: 4096, passwordless: yes',
  'Words per token: 0.75\nPrice per token: $0.002\nToken: 4,096',
  'if password == entered:',
  'Bearer authentication is common',
  '.sk-fading-circle-container-large {}',
  'commit 3f786850e387550fdab836ed7e6dc881de23001b',
  'Login: GET /api/v1/login2, or Login: ann / admin; the Wi-Fi key is on the box',
])('%s comes out as it stands', (text) => expect(hideSecretValues(text)).toBe(text))

const TWENTY = 'abcdefghij0123456789'

test.each([
  ['DB_PASSWORD=hunter2', 'DB_PASSWORD=?'],
  ['POSTGRES_PASSWORD: mysecretpassword', 'POSTGRES_PASSWORD: ?'],
  ['"client_secret": "GOCSPX-abc"', '"client_secret": "?"'],
  ['AWS_SECRET_ACCESS_KEY=wJalr/K7MDENG', 'AWS_SECRET_ACCESS_KEY=?'],
  ['DATABASE_URL=postgres://app:pw@db/x', 'DATABASE_URL=postgres://app:?@db/x'],
  ['redis://:s3cret@cache:6379', 'redis://:?@cache:6379'],
  ['curl -H "Authorization: Basic dXNlcjpwYXNz" x', 'curl -H "Authorization: Basic ?" x'],
  ['-H "Authorization: Basic dXNlcjpwYQ==" -H "Accept: x"', '-H "Authorization: Basic ?" -H "Accept: x"'],
  ['secret: YWJjZGVmZw== or token: str="my own", pin: 1', 'secret: ? or token: str="?", pin: 1'],
  ['authorization: bearer abc.def-123456', 'authorization: bearer ?'],
  ['sent Bearer abcdef123456 here', 'sent Bearer ? here'],
  ['token: 9f8e7d6c', 'token: ?'],
  ['failed: token=abc, rest', 'failed: token=?, rest'],
  ['const password: string = "hunter2"', 'const password: string = "?"'],
  ['password = "x \\" y", user = "ann"', 'password = "?", user = "ann"'],
  ['{"out":"{\\"secret\\": \\"x y\\",\\"a\\":1}"}', '{"out":"{\\"secret\\": \\"?\\",\\"a\\":1}"}'],
  ['password: "open\nA paragraph, "quoted".', 'password: "?\nA paragraph, "quoted".'],
  ['WLAN-Schlüssel: Kj3l9-Xx2, im Flur', 'WLAN-Schlüssel: ?, im Flur'],
  ['Wi-Fi key: 48151623', 'Wi-Fi key: ?'],
  ['Zugangsdaten: ann / Sommer2027.', 'Zugangsdaten: ann / ?.'],
  ['**Password:** hunter2 and `api key: ab12`', '**Password:** ? and `api key: ?`'],
  ['Password: hunter2; API-KEY = abc, passwords: many', 'Password: ?; API-KEY = ?, passwords: many'],
  ['My password is Tr0ub4dor&3. Mein Passwort: Blume77', 'My password is ?. Mein Passwort: ?'],
  ['login --user ann --password hunter2 -v', 'login --user ann --password ? -v'],
  ['log("password: hunter2 was wrong")', 'log("password: ? was wrong")'],
  [`sk-or-v1-${TWENTY} sk-${TWENTY} task-${TWENTY}`, `? ? task-${TWENTY}`],
  [`ghp_${TWENTY} gho_${TWENTY} github_pat_${TWENTY}`, '? ? ?'],
  [`sk_live_${TWENTY} xoxb-123456789012 xoxz-123456789012`, '? ? xoxz-123456789012'],
  ['AKIAABCDEFGHIJ012345 AKIAABCDEFGHIJ0123456', '? AKIAABCDEFGHIJ0123456'],
  ['eyJhbGci.eyJzdWIi.c2lnbm and keyJa.b.c', '? and keyJa.b.c'],
  [
    '-----BEGIN RSA PRIVATE KEY-----\nMIIEpAIB\n-----END RSA PRIVATE KEY-----\nafter',
    '-----BEGIN RSA PRIVATE KEY-----?-----END RSA PRIVATE KEY-----\nafter',
  ],
])('%s is hidden, and stays so a second time', (text, hidden) => {
  const expected = hidden.replaceAll('?', '[redacted]')
  expect(hideSecretValues(text)).toBe(expected)
  expect(hideSecretValues(expected)).toBe(expected)
})

test('a long text takes no long time', () => {
  const started = worked()
  const pieces = [
    'sk-',
    'sk-or-',
    'password:"',
    'Bearer ',
    'password is a',
    ' --password 1',
    'secret =  ',
    'eyJ-',
    '://a:',
    '-----BEGIN PRIVATE KEY-----',
  ]
  for (const piece of pieces) hideSecretValues(piece.repeat(200_000 / piece.length))
  hideSecretValues(`password: "${'x'.repeat(200_000)}`)
  expect(worked() - started).toBeLessThan(5000)
})

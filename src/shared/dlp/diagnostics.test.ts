import assert from 'node:assert/strict';
import { mock, test } from 'node:test';
import { isCredentialKey } from './credential-keys.ts';
import { holdsCredential, scrubDiagnosticSecrets } from './diagnostics.ts';

const T = '[REDACTED:TOKEN]';
const C = '[REDACTED:CREDENTIALS]';

for (const [key, secret] of [
  ['dbPassword', true],
  ['OLDPWD', true],
  ['x-auth', true],
  ['github.pat', true],
  ['author', false],
  ['passphrase', false],
  [`${T} `, true],
  [`${T}name`, false],
  ['', false],
] as const) {
  test(`"${key}" ${secret ? 'names' : 'does not name'} a secret`, () => assert.equal(isCredentialKey(key), secret));
}

for (const [text, scrubbed] of [
  // settings
  ['PASSWORD=one two\nNAME=a b', `PASSWORD=${T}\nNAME=a b`],
  ['export PASSWORD=one two', `export PASSWORD=${T} two`],
  ['password: one two', `password: ${T} two`],
  ['password:\n  one', 'password:\n  one'],
  ['token = a = b c', `token = ${T}`],
  ['api.token: Bearer abc def', `api.token: ${T} def`],
  ["set pwd='a b' c", `set pwd=${T} c`],
  ["pwd: 'a b\nc", `pwd: ${T}`],
  [`token: ${T} x`, `token: ${T} x`],
  // JSON, and JSON in a string
  ['{"accessToken":"a b","name":"c"}', `{"accessToken":${T},"name":"c"}`],
  ['{"to\\u006ben":"a","b":1}', `{"to\\u006ben":${T},"b":1}`],
  ['{"b\\q":"a","c":1}', `{"b\\q":${T},"c":1}`],
  ['{"token":\n  a, b\n"c": 1}', `{"token":\n  ${T}\n"c": 1}`],
  [`{"${T}":"a"}`, `{"${T}":${T}}`],
  ['"{\\"secret\\":\\"a b\\",\\"c\\":\\"d\\"}"', `"{\\"secret\\":${T},\\"c\\":\\"d\\"}"`],
  ['"my token=a b":"c"', `"my token=${T} b":${T}`],
  // command lines
  ['login --password abc --user me', `login --password ${T} --user me`],
  ['login --password --user me', 'login --password --user me'],
  ['login --client-secret=abc me', `login --client-secret=${T} me`],
  ['login --auth basic abc me', `login --auth ${T} me`],
  // addresses
  ['https://abc@git.example/x', `https://${C}@git.example/x`],
  ['git+HTTPS://a:b@c@git.example', `git+HTTPS://${C}@git.example`],
  ['ssh://git@git.example/x', 'ssh://git@git.example/x'],
  ['ssh://git:abc@git.example/x', `ssh://${C}@git.example/x`],
  ['git@git.example:x.git', 'git@git.example:x.git'],
  ['clone "me:abc@git.example"', `clone "${C}@git.example"`],
  ['jo@example.org, jo+x@example.org, %zz@example.org', `jo@example.org, ${C}@example.org, ${C}@example.org`],
  ['install left-pad@1.2.0 @scope/name@2', 'install left-pad@1.2.0 @scope/name@2'],
  // shapes
  ['Authorization: Basic abc', `Authorization: ${T}`],
  ['on branch test-some-feature', 'on branch test-some-feature'],
] as const) {
  test(`diagnostic text ${JSON.stringify(text)}`, () => {
    assert.equal(scrubDiagnosticSecrets(text), scrubbed);
    assert.equal(holdsCredential(text), text !== scrubbed);
  });
}

test('what cannot be scrubbed is not shown', () => {
  const warn = mock.method(console, 'warn', () => {});
  try {
    assert.equal(scrubDiagnosticSecrets(undefined), '[REDACTED:DIAGNOSTIC]');
    assert.match(
      String(warn.mock.calls[0]!.arguments[0]),
      /^\[dlp\] diagnostic scrubber failed closed \(undefined\): /,
    );
  } finally {
    warn.mock.restore();
  }
});

test('no text makes the scan slow or fail', () => {
  const pieces = [
    '"',
    "'",
    '\\"',
    '\\\\"',
    '"a" ',
    '\'"',
    'token:',
    'token: ',
    '"token":',
    '--token ',
    '\\"a\\":',
    '- ',
    'a@',
    'a:',
  ];
  for (const piece of pieces) {
    const text = piece.repeat(500_000 / piece.length);
    const started = performance.now();
    assert.notEqual(scrubDiagnosticSecrets(text), '[REDACTED:DIAGNOSTIC]');
    assert.ok(performance.now() - started < 10_000, `repeated ${JSON.stringify(piece)}`);
  }
});

test('any mixture of quotes, separators and line ends can be scanned', () => {
  const pieces = ['"', "'", '\\', '\\"', ':', '=', '\n', ' ', 'token', 'a', '--pwd ', '@', T];
  let state = 7;
  const next = () => (state = (state * 48_271) % 2_147_483_647);
  for (let round = 0; round < 20_000; round += 1) {
    const text = Array.from({ length: 14 }, () => pieces[next() % pieces.length]).join('');
    assert.notEqual(scrubDiagnosticSecrets(text), '[REDACTED:DIAGNOSTIC]', JSON.stringify(text));
  }
});

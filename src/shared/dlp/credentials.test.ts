import assert from 'node:assert/strict';
import { test } from 'node:test';
import { maskAuthorizationValues } from './authorization-values.ts';
import { CREDENTIAL_FORMATS, reservedPrefixIn } from './credential-formats.ts';
import { CREDENTIAL_ISSUERS } from './credential-issuers.ts';
import { scrubCredentialShapes } from './credential-shapes.ts';
import { modelBoundCredentialKind, scrubSecretsForLLM, scrubShortError } from './model-bound-secrets.ts';

const x = (count: number) => 'x7'.repeat(count / 2);
const jwt = `eyJ${x(10)}.${x(10)}.${x(10)}`;
const T = '[REDACTED:TOKEN]';

// Put together here, so that no scanner of repositories takes this file for a leak.
const credentials: [string, string, (typeof CREDENTIAL_ISSUERS)[number]][] = [
  ['ghp_', x(36), 'github'],
  ['ghs_', `12_${jwt}`, 'github'],
  ['github_pat_', `${x(22)}_${x(60)}`, 'github'],
  ['glpat-', `${x(20)}.01.${x(10)}`, 'gitlab'],
  ['npm_', x(36), 'npm'],
  ['xoxb-', `1234567-${x(12)}`, 'slack'],
  ['xapp-', `1-A0B1-123-${x(12)}`, 'slack'],
  ['ASIA', 'X7'.repeat(8), 'aws'],
  ['AIza', x(36), 'google'],
  ['sk-ant-', `api03-${x(20)}T3BlbkFJ${x(20)}`, 'anthropic'],
  ['sk-proj-', x(40), 'openai'],
  ['sk-', x(48), 'openai'],
  ['sk-', `a-T3BlbkFJ-b`, 'openai'],
  ['rk_test_', x(24), 'stripe'],
  ['eyJ', jwt.slice(3), 'jwt'],
];

for (const [prefix, body, issuer] of credentials) {
  test(`a credential of ${issuer}, ${prefix}, is hidden and named`, () => {
    const text = `found ${prefix}${body} here`;
    assert.match(scrubCredentialShapes(text, 'precise'), /^found \[REDACTED:(?:TOKEN|JWT)\] here$/);
    assert.deepEqual(reservedPrefixIn(text), { prefix, issuer });
    assert.notEqual(reservedPrefixIn(`found a${prefix}${body}`)?.prefix, prefix);
  });
}

test('the credential that stands first is the one named', () => {
  assert.equal(reservedPrefixIn(`ghs_report-final.md npm_${x(36)} ghp_${x(36)}`)?.issuer, 'npm');
  assert.equal(reservedPrefixIn('ghs_report_final.txt and sk-short'), null);
});

const secret = 'aB3/'.repeat(10);
for (const [text, scrubbed] of [
  ['-----BEGIN EC PRIVATE KEY-----\nabc\n-----END EC PRIVATE KEY----- x', '[REDACTED:PRIVATE_KEY] x'],
  ['-----BEGIN PRIVATE KEY-----\nabc', '[REDACTED:PRIVATE_KEY]'],
  ['-----BEGIN PUBLIC KEY-----', '-----BEGIN PUBLIC KEY-----'],
  ['X-Api-Key : abc, x', `X-Api-Key : ${T}, x`],
  [`bearer\n${jwt}`, `Bearer ${T}`],
  ['/a?b=1&api-key=x/y&c=2', `/a?b=1&api-key=${T}&c=2`],
  [`{'refresh_token': "abc"}`, `{'refresh_token': "${T}"}`],
  [`AKIA${'X7'.repeat(8)} : ${secret}`, `${T} : ${T}`],
  [`aws_secret_access_key = "${secret}9"`, `aws_secret_access_key = "${T}9"`],
  ['the branch test-some-feature', 'the branch test-some-feature'],
] as const) {
  test(`credential shape ${JSON.stringify(text)}`, () => {
    assert.equal(scrubCredentialShapes(text, 'precise'), scrubbed);
    const forModel = scrubSecretsForLLM(text);
    assert.equal(scrubSecretsForLLM(forModel), forModel);
  });
}

test('text for a model also loses words that only might be a key', () => {
  assert.equal(scrubSecretsForLLM('the branch test-some-feature'), `the branch ${T}`);
  assert.equal(scrubShortError(`${'a '.repeat(50)}Bearer ${x(400)}`).length, 120);
  assert.equal(modelBoundCredentialKind(`Authorization: Basic ghp_${x(36)}`), 'authorization-key');
  assert.equal(modelBoundCredentialKind(`ghp_${x(36)}`), 'credential');
  assert.equal(modelBoundCredentialKind('Authorization is needed'), null);
});

const escapedName = Array.from('authorization', (letter) => `\\\\u00${letter.charCodeAt(0).toString(16)}`).join('');
for (const [text, masked] of [
  ['Authorization: Bearer a b\n and c\r\n\td\nNext: e', `Authorization: ${T}\nNext: e`],
  ['{"Proxy-Authorization" : "Basic a", "b": 1}', `{"Proxy-Authorization" : ${T}`],
  ['authorization\n  : a', `authorization\n  : ${T}`],
  ['authorization\n a\n : b', 'authorization\n a\n : b'],
  ['authorizationUrl: https://a', 'authorizationUrl: https://a'],
  ['authorization_code=a b', `authorization_code=${T}`],
  [`x\\n${escapedName}\\": \\"a`, `x\\n${escapedName}\\": ${T}`],
  ['run --proxy-authorization  user:pass x', `run --proxy-authorization  ${T}`],
  ['preauthorization: a', 'preauthorization: a'],
  ['authorization:  ', 'authorization:  '],
  [`authorization${'.'.repeat(256)}: a`, `authorization${'.'.repeat(256)}: a`],
] as const) {
  test(`authorization value in ${JSON.stringify(text.slice(0, 60))}`, () => {
    assert.equal(maskAuthorizationValues(text), masked);
    assert.equal(maskAuthorizationValues(masked), masked);
  });
}

test('no text makes the search slow', () => {
  const worst = [
    ...CREDENTIAL_FORMATS.flatMap(({ prefixes }) => [`${prefixes[0]}-`, `${prefixes[0]}1_eyJ-`, `${prefixes[0]}a.`]),
    '-----BEGIN PRIVATE KEY',
    'authorization ',
    'authorization:\\',
    'bearer ',
    '\\',
    ' ',
    '"token"',
    '=',
  ];
  for (const piece of worst) {
    const text = piece.repeat(1_000_000 / piece.length);
    const started = performance.now();
    scrubSecretsForLLM(text);
    reservedPrefixIn(text);
    // A search whose time grows with the square of the text takes minutes here.
    assert.ok(performance.now() - started < 10_000, `repeated ${JSON.stringify(piece)}`);
  }
});

/*
 * Runs each sample through the whole pattern list and compares the matching ids, in list order and
 * without their log- prefix, so an unexpected extra match fails too.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { logInjectionPatterns } from './log-injection-patterns.ts';

// The 81 x's are one more than the double-brace pattern spans.
for (const [text, expected] of [
  ['a plain line with ${name} and 100%', ''],
  ['{{a\nb}}', 'crlf-injection ssti-double-brace'],
  [`{{${'x'.repeat(81)}}}`, ''],
  ['${JNDI :ldap}', 'log4shell-jndi'],
  ['${ENV :HOME}', 'log4j-lookup'],
  ['${user.name}', 'ssti-dollar-brace'],
  ['${name} a.b}', ''],
  ['${Exec}', 'ssti-dollar-brace'],
  ['%0A%00', 'url-encoded-crlf null-byte'],
  ['\u001b[31m', 'ansi-escape'],
] as const) {
  test(`in a log: ${JSON.stringify(text.slice(0, 40))}`, () => {
    const found = logInjectionPatterns.filter(({ pattern }) => pattern.test(text)).map(({ id }) => id.slice(4));
    assert.equal(found.join(' '), expected);
  });
}

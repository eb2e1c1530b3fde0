/*
 * Checks the wording of trust origins against the English catalogue: a few origins with and
 * without a label, then the text keys that the staged origin kinds name.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { TrustOrigin } from '../shared/chat-origin.ts';
import { STAGED_ORIGIN_KINDS } from '../shared/staged-origins.ts';
import { en } from './messages/en.ts';
import { formatTrustOriginLabel } from './trust-origin-label.ts';

test('origins are shown by their labels, the others by their names', () => {
  for (const [origin, label] of [
    ['user-keyboard', en['trustOriginLabel.userKeyboard']],
    ['mcp-prompt-emitted', en['trustOriginLabel.mcpPromptEmitted']],
    [undefined, en['trustOriginLabel.unknown']],
    ['queue-auto', 'queue-auto'],
  ] as [TrustOrigin | undefined, string][]) {
    assert.equal(formatTrustOriginLabel(origin), label);
  }
});

test('every staged origin has its texts', () => {
  const keys = STAGED_ORIGIN_KINDS.flatMap((kind) => [kind.labelKey, ...kind.guidance.lineKeys]);
  // An empty text counts as missing too, and comparing lists makes a failure print the keys
  // concerned.
  assert.deepEqual(
    keys.filter((key) => !en[key]),
    [],
  );
});

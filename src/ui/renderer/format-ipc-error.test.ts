/*
 * Checks how a code, a message and the caller's options combine into one text, and how codes map
 * to message keys.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { en } from '../../i18n/messages/en.ts';
import { formatIpcError, ipcErrorMessageKey } from './format-ipc-error.ts';

/**
 * Expected texts come from the English messages, so rewording one there needs no change here.
 */
const frame = en['formatIpcError.unauthorizedFrame'];
const unknown = en['formatIpcError.unknownError'];
const suffix = en['formatIpcError.errorSuffix'];
/**
 * The empty text counts as absent: `rate-limited` has to fall through to the general text for that
 * code.
 */
const codeMap = { 'unauthorized-frame': 'Mine', 'rate-limited': '' };

test('a refusal becomes the text that says most', () => {
  // A row holds the case name, the expected text and then the arguments for `formatIpcError`. A
  // message of blanks counts as none.
  for (const [name, text, ...args] of [
    ['a known code', frame, 'unauthorized-frame', 'whatever'],
    ['a text of the view', 'Mine', 'unauthorized-frame', 'whatever', { codeMap }],
    ['an empty text of the view', en['formatIpcError.rateLimited'], 'rate-limited', undefined, { codeMap }],
    ['a code of the prototype', 'Message', 'constructor', 'Message', { codeMap }],
    ['a message', 'Message', 'new-code', 'Message'],
    ['a message in context', 'Save: Message', 'new-code', 'Message', { fallbackContext: 'Save' }],
    ['a bare code', `new-code${suffix}`, 'new-code'],
    ['a bare code in context', 'Save: new-code', 'new-code', ' ', { fallbackContext: 'Save' }],
    ['nothing', `${unknown}${suffix}`, undefined, '  '],
  ] as [string, string, ...Parameters<typeof formatIpcError>][]) {
    assert.equal(formatIpcError(...args), text, name);
  }
});

test('codes that are spelt apart from their texts', () => {
  for (const [code, key] of [
    ['chat-group-limit-reached', 'formatIpcError.chatGroupLimitReached'],
    ['not-a-file', 'formatIpcError.notAFile'],
    ['cannot-remove-default', 'formatIpcError.cannotRemoveDefaultRoot'],
    ['invalid_payload', 'formatIpcError.invalidPayloadSnake'],
    ['unknown-error', undefined],
  ]) {
    // `unknown-error` must give undefined: its text is kept out of the lookup and serves when
    // there is neither code nor message.
    assert.equal(ipcErrorMessageKey(code!), key);
  }
});

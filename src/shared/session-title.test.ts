/*
 * Runs a table of sessions through deriveSessionTitle and compares the name each one gets, from a
 * stored title down to the shortened id.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { deriveSessionTitle } from './session-title.ts';
import { formatStagedEnvelope, STAGED_ORIGINS } from './staged-origins.ts';

/**
 * Echoes key and id, so the last resort shows both which text was asked for and that the id was
 * cut to eight characters.
 */
const translate = (key: string, { id }: { id: string }) => `${key} ${id}`;
const user = (content: unknown, meta = {}) => ({ role: 'user', content, meta });
/**
 * The directive at the end must not reach a title: a session with this answer alone is named
 * "Done."
 */
const answer = { role: 'assistant', content: 'Done. [[title:A title nobody sees]]' };
const staged = formatStagedEnvelope(STAGED_ORIGINS['app-emitted'], 'Plan my day', 'app:calendar');

// The title of a blank and a zero-width space counts as empty once it is sanitized, so that
// session falls through to its id.
for (const [name, session, title] of [
  ['its own title', { title: ' Mine ', messages: [user('Hello')] }, 'Mine'],
  ['the last question', { messages: [user('First'), answer, user('Second \n question'), answer] }, 'Second question'],
  ['the last text when nobody asked', { messages: [answer] }, 'Done.'],
  ['the body of a staged message', { messages: [user(staged)] }, 'Plan my day'],
  [
    'the question before the host spoke',
    { messages: [user('Mine'), user('Go on', { resumesInterruptedTurn: true })] },
    'Mine',
  ],
  ['the question before a report', { messages: [user('Mine'), user('Report', { subAgentReport: {} })] }, 'Mine'],
  ['the routine', { routineTitle: 'Morning', messages: [null, user('  ')] }, 'Morning'],
  ['its id', { title: ' \u200b' }, 'be_memoryManager.sessionTitleShort 01234567'],
  ['at most 80 characters', { messages: [user('x'.repeat(100))] }, 'x'.repeat(80)],
] as const) {
  test(`a conversation is named by ${name}`, () => {
    assert.equal(deriveSessionTitle({ sessionId: '0123456789', ...session }, translate), title);
  });
}

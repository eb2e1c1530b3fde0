/*
 * Checks which update states call for the user, and that escalation counts for a waiting update
 * alone.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type UpdateState, updateNeedsUser, updateViewNeedsUser } from './update-state.ts';

test('a waiting update needs the user once it has waited too long', () => {
  assert.equal(updateViewNeedsUser({ state: 'waiting', escalated: true }), true);
  assert.equal(updateViewNeedsUser({ state: 'waiting', escalated: false }), false);
  assert.equal(updateViewNeedsUser({ state: 'applied', escalated: true }), false);
  assert.equal(updateViewNeedsUser({ state: 'manual' }), true);
  // Every plain object inherits "constructor", so this passes only while the lookup accepts own
  // members alone.
  assert.throws(() => updateNeedsUser('constructor' as UpdateState), /^Error: unknown update state constructor$/);
});

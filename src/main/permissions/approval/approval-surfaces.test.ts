/*
 * Checks how questions find their window, by feeding operations through the same dispatcher that
 * the program uses and reading the result from the resolver. Each case opens a fresh registry, so
 * no state passes between tests. A table covers the operations that must throw, and the last test
 * covers subjects issued for network destinations.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  applyApprovalSurfaceOperation,
  type ApprovalSurface,
  type ApprovalSurfaceOperation,
  ApprovalSurfaceRegistry,
} from './approval-surfaces.ts';
import { isHostNetworkSubject, issueHostNetworkSubject } from './host-network-subject.ts';

/**
 * `destroyed` is writable here, so a test can let a page die before its release is reported.
 */
const page = (id: number): ApprovalSurface & { destroyed: boolean } => ({ id, destroyed: false, send: () => {} });

function open() {
  const registry = new ApprovalSurfaceRegistry();
  const apply = (...operations: ApprovalSurfaceOperation[]) =>
    operations.forEach((operation) => applyApprovalSurfaceOperation(registry, operation));
  // Reduces the answer to the page id, with null for no window, so that several lookups fit in one
  // comparison.
  const resolve = (sessionId?: string, tabId?: string) => registry.resolver.resolve(sessionId, tabId)?.id ?? null;
  return { apply, resolve, registry };
}

test('a child asks where its parent is shown, and waits for a window after that one closed', () => {
  const { apply, resolve } = open();
  const [first, second] = [page(1), page(2)];
  const released: number[] = [];
  apply(
    { kind: 'observe-owner-release', listener: ({ id }) => released.push(id) },
    { kind: 'attach', sessionId: 'parent', surface: first },
    { kind: 'inherit', sessionId: 'child', parentSessionId: 'parent' },
    { kind: 'attach-unattributed', surface: first },
  );
  // The child gets page 1 through its parent. An unknown session gives null even though an
  // unattributed page is attached; only a lookup without any id reaches that page.
  assert.deepEqual([resolve('child'), resolve('unknown'), resolve()], [1, null, 1]);
  first.destroyed = true;
  assert.equal(resolve('child'), null, 'a page that is gone answers nothing, released or not');
  apply({ kind: 'release-owner', surface: first });
  assert.deepEqual([resolve('child'), resolve(), released], [null, null, [1]]);
  // Only the parent is attached again. The child's link outlived the release, so it resolves to
  // page 2 without an operation of its own.
  apply({ kind: 'attach', sessionId: 'parent', surface: second });
  assert.equal(resolve('child'), 2);
  apply({ kind: 'move', previousSessionId: 'child', sessionId: 'next' });
  assert.deepEqual([resolve('child'), resolve('next')], [null, 2]);
});

test('a terminal has a window of its own or that of its conversation', () => {
  const { apply, resolve } = open();
  apply(
    { kind: 'attach', sessionId: 's', surface: page(1) },
    { kind: 'attach-terminal', tabId: 't', surface: page(2) },
  );
  assert.equal(resolve(undefined, 't'), 2);
  apply({ kind: 'bind-terminal-session', tabId: 't', sessionId: 's' });
  // Binding drops page 2 as the terminal's own window, so the tab now follows `s` to page 1. A
  // session other than the bound one gets null.
  assert.deepEqual([resolve(undefined, 't'), resolve('s', 't'), resolve('other', 't')], [1, 1, null]);
  apply({ kind: 'attach-terminal', tabId: 't', surface: page(3) });
  // Attaching a window ends the binding, and the session id passed along no longer matters.
  assert.equal(resolve('other', 't'), 3);
  apply({ kind: 'release-terminal', tabId: 't' });
  assert.equal(resolve(undefined, 't'), null);
});

for (const [name, operation, message] of [
  ['a circle of parents', { kind: 'inherit', sessionId: 'a', parentSessionId: 'b' }, /cyclic parent registration/],
  ['an unknown session', { kind: 'move', previousSessionId: 'x', sessionId: 'y' }, /unregistered outgoing session/],
  ['a blank id', { kind: 'release', sessionId: ' ' }, /empty identity/],
  ['what is no page', { kind: 'attach', sessionId: 'a', surface: {} }, /invalid owner registration/],
  ['no owner', { kind: 'release-owner', surface: null }, /invalid owner release/],
  ['an unknown kind', { kind: 'grant' }, /invalid update operation/],
  ['nothing', undefined, /invalid update operation/],
] as [string, ApprovalSurfaceOperation, RegExp][]) {
  test(`surfaces refuse ${name}`, () => {
    const { apply } = open();
    // Makes `a` the parent of `b`, so that the first row, which makes `b` the parent of `a`,
    // closes a circle. The other rows fail without it.
    apply({ kind: 'inherit', sessionId: 'b', parentSessionId: 'a' });
    assert.throws(() => apply(operation), message);
  });
}

test('only the host can describe a destination as its own', () => {
  const subject = issueHostNetworkSubject({ url: 'https://a.test/', privateNetwork: false });
  assert.deepEqual(subject, { kind: 'webfetch', url: 'https://a.test/', privateNetwork: false });
  // The spread copy has equal fields and is still refused: looking the same is not enough to count
  // as issued by the host.
  assert.deepEqual([isHostNetworkSubject(subject), isHostNetworkSubject({ ...subject })], [true, false]);
  assert.throws(() => issueHostNetworkSubject({ url: 5 as never }), /invalid destination evidence/);
});

/*
 * Takes hooks through their life in a temporary folder with real shell scripts: set aside at first
 * sight, accepted, edited, disabled and removed. `hookFolder` hands out `start`, which can be
 * called repeatedly on the same folder to play later starts of the host. Notices and audit rows
 * gather in arrays that go on growing across those starts. Within a test the order of steps
 * matters, since each builds on what the earlier ones left on disk and in the running manager.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { bootHookSystem } from './boot-hook-system.ts';

// A whole hook folder, real scripts, and several starts.

const SAYS_NO = '#!/bin/sh\ncat >/dev/null\necho "$QOR_HOOK_TOOL_NAME is not for today" >&2\nexit 2\n';
const call = {
  toolName: 'Bash',
  source: 'builtin',
  category: 'shell',
  input: {},
  sessionId: 's',
  trustOrigin: 'unknown',
} as const;

function hookFolder(t: TestContext) {
  const hooksDir = join(mkdtempSync(join(tmpdir(), 'qor-hooks-')), 'hooks');
  // The hook folder lies inside the temporary one, so its parent is removed. `join` works out `..`
  // from the text alone, which still holds when a test has put a file in the folder's place.
  t.after(() => rmSync(join(hooksDir, '..'), { recursive: true, force: true }));
  mkdirSync(hooksDir);
  const notices: string[] = [];
  const rows: object[] = [];
  const start = () =>
    bootHookSystem({
      hooksDir,
      // Allows every command, so a refusal in these tests comes from the hooks themselves.
      authorizeCommand: async () => ({ decision: 'allow', reason: '' }),
      notificationService: { fire: ({ title, body }) => void notices.push(`${title}: ${body}`) },
      auditLogger: {
        log: (row) => void rows.push(row),
        // With false, a quarantine would reach `log` but not the permission audit.
        isPermissionAuditChainReady: () => true,
        appendPermissionAuditEntry: async (row) => rows.push(row) as never,
      },
    });
  // The mode counts only when the file is created; overwriting a script leaves it as executable as
  // it was.
  const write = (name: string, text = SAYS_NO) => writeFileSync(join(hooksDir, name), text, { mode: 0o700 });
  const has = (name: string) => existsSync(join(hooksDir, name));
  return { hooksDir, notices, rows, start, write, has };
}

test('a new script waits for the user; once accepted it refuses calls, until it is edited or disabled', async (t) => {
  const { hooksDir, notices, rows, start, write, has } = hookFolder(t);
  write('pre-a.sh');
  const first = await start();
  assert.equal(first.manager.size, 0);
  assert.ok(has('.disabled/pre-a.sh'));
  assert.equal(readFileSync(join(hooksDir, '.disabled/pre-a.sh.disable-cause'), 'utf8'), 'system-quarantine\n');
  assert.match(notices.join(), /\/permission hooks accept pre-a\.sh/);
  // Both kinds of record go into the same array: first the one from `log`, then the entry of the
  // permission audit.
  assert.partialDeepStrictEqual(rows, [
    { type: 'warn', sessionId: 'boot' },
    { decision: 'deny', denyReasons: [{ reason: 'hook.quarantined:pre-a.sh:new' }] },
  ]);

  assert.partialDeepStrictEqual(await first.hookTrust.acceptHookTrust('pre-a.sh'), { ok: true, verb: 'accept' });
  // The acceptance works in the running manager, without another start. The script exits with 2,
  // and what it wrote to stderr becomes part of the reason.
  const { decision, reason } = await first.manager.runPreToolUse(call);
  assert.deepEqual([decision, reason], ['deny', 'hook blocked (exit 2): Bash is not for today']);

  // A second start finds the acceptance on disk, so the hook is active from the beginning.
  const { manager, hookTrust } = await start();
  assert.equal(manager.size, 1);
  // New content under an accepted name. Had it been started, it would have left `pre-a.sh.ran`
  // beside itself, which is checked below.
  write('pre-a.sh', '#!/bin/sh\ntouch "$0.ran"\n');
  write('post-b.sh');
  await hookTrust.acceptHookTrust('post-b.sh'); // says nothing about the other one
  assert.match((await manager.runPreToolUse(call)).reason, /no longer what you accepted/);
  assert.ok(!has('pre-a.sh.ran'));
  assert.match(notices.at(-1)!, /no longer what you accepted/);

  // An active hook cannot be rejected. It has to be disabled first; only then does the rejection
  // further down remove the file.
  const active = await hookTrust.rejectHookTrust('pre-a.sh');
  assert.match(active.ok ? '' : active.error, /currently active/);
  assert.partialDeepStrictEqual(await hookTrust.disableHookTrust('pre-a.sh'), { ok: true, verb: 'disable' });
  assert.equal((await manager.runPreToolUse(call)).decision, 'allow');
  assert.partialDeepStrictEqual(await hookTrust.listHookTrustState(), {
    active: [{ fileName: 'post-b.sh', state: 'trusted' }],
    disabled: [{ fileName: 'pre-a.sh', state: 'disabled' }],
  });
  assert.partialDeepStrictEqual(await hookTrust.rejectHookTrust('pre-a.sh'), { ok: true });
  assert.ok(!has('.disabled/pre-a.sh'));
});

test('a broken matcher refuses its event, also of a hook that was set aside, until the user disables it', async (t) => {
  const { notices, start, write } = hookFolder(t);
  // A group with a quantifier behind it is refused as a matcher.
  write('perm-x.sh', '#!/bin/sh\n# qor-hook-matcher: (a|b)+\n');
  await start();
  // The second start shows that the guard outlasts the one that first met the script.
  const { manager, hookTrust } = await start();
  assert.match((await manager.runPermissionRequest(call)).reason, /quantified groups/);
  // Only the event of the broken hook is blocked; other events go on as usual.
  assert.equal((await manager.runPreToolUse(call)).decision, 'allow');
  // The long notice arrives in numbered pieces, of which the first is exactly 80 characters long.
  assert.ok(notices.some((notice) => /^Hook configuration \(1\/\d\): .{80}$/.test(notice)));
  await hookTrust.disableHookTrust('perm-x.sh');
  assert.equal((await manager.runPermissionRequest(call)).decision, 'allow');
});

test('hooks.json is accepted as a whole, and its scripts see the event', async (t) => {
  const { hooksDir, start, write, has } = hookFolder(t);
  write('record.sh', '#!/bin/sh\ncat >"$1"\n');
  const handler = { type: 'command', command: './record.sh told.json' };
  const group = (matcher?: string) => [{ matcher, hooks: [handler] }];
  // `JSON.stringify` leaves out an undefined `matcher`, so the group for the prompt has none and
  // applies to every prompt.
  write('hooks.json', JSON.stringify({ hooks: { SessionEnd: group('load-session'), UserPromptSubmit: group() } }));
  const { manager, hookTrust } = await start();
  assert.ok(has('.disabled/hooks.json'));
  await hookTrust.acceptHookTrust('hooks.json');
  // Read anew each time, because the script overwrites the file and it holds only the latest
  // event.
  const told = () => JSON.parse(readFileSync(join(hooksDir, 'told.json'), 'utf8')) as object;

  // The reason differs from the matcher `load-session`, so no script is run.
  const none = await manager.runLifecycleEvent('SessionEnd', 's', 'unknown', { reason: 'new-conversation' });
  assert.equal(none.reason, 'no matching lifecycle hooks');
  await manager.runLifecycleEvent('SessionEnd', 's', 'unknown', { reason: 'load-session' });
  assert.partialDeepStrictEqual(told(), { hook_event_name: 'SessionEnd', reason: 'load-session', session_id: 's' });

  assert.equal((await manager.runUserPromptSubmit('s', 'unknown', { inputText: 'Hello' })).decision, 'allow');
  assert.partialDeepStrictEqual(told(), { hook_event_name: 'UserPromptSubmit', prompt: 'Hello' });
  // The prompt event has a method of its own; sent through the general one, it is denied.
  assert.equal((await manager.runLifecycleEvent('UserPromptSubmit', 's', 'unknown', {})).decision, 'deny');
});

test('what is no name of a hook never becomes a path, and a folder that cannot be had does not stop the start', async (t) => {
  const { hooksDir, notices, start, write } = hookFolder(t);
  const { hookTrust } = await start();
  write('notes.txt');
  // Seen from the hook folder, the first two lead to a file that exists, so the error comes from
  // the check of the name and not from a missing file.
  for (const name of ['../hooks/notes.txt', 'notes.txt', '.disabled', '.lockfile.json']) {
    assert.deepEqual(await hookTrust.rejectHookTrust(name), { ok: false, error: `invalid hook name: ${name}` });
  }
  rmSync(hooksDir, { recursive: true });
  // A plain file where the folder should be makes the start fail for every user, which taking away
  // permissions would not do for root.
  writeFileSync(hooksDir, '');
  assert.equal((await start()).manager.size, 0);
  assert.match(notices.at(-1)!, /Hooks could not be set up/);
});

/*
 * Runs the approval memory against real files in a temporary folder, with QOR_HOME set to a new
 * home before each test. The helpers supply one builtin write call and a project allowance for it,
 * so a test spells out just what differs, and read back the decision alone. Conversation answers
 * and revocations sit in module state that outlasts a test; they do not leak into the next one
 * because the keys involved contain the folder, which is new each time.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, beforeEach, test } from 'node:test';
import { initializeConfigTrust } from '../../home/trust/config-trust.ts';
import type { RememberedCall } from './approval-keys.ts';
import {
  forgetSessionApprovals,
  isForTheseArguments,
  listUserApprovals,
  lookupUserApproval,
  recordUserApproval,
  revokeUserApproval,
  type UserApprovalOptions,
} from './approval-memory.ts';
import { approvalMemoryIdentity, mcpToolApprovalCacheKey } from './approval-memory-identity.ts';
import { approvalsFilePath } from './approvals-file.ts';
import { folderIdentityOf } from '../folder-identity.ts';
import { noteChildSession } from '../session-families.ts';

const root = mkdtempSync(join(tmpdir(), 'qor-approvals-'));
const before = process.env.QOR_HOME;
let homes = 0;
let cwd: string;

beforeEach(() => {
  const home = join(root, `home-${(homes += 1)}`);
  cwd = join(root, `project-${homes}`);
  mkdirSync(cwd);
  mkdirSync(join(home, 'permissions'), { recursive: true, mode: 0o700 });
  process.env.QOR_HOME = home;
  initializeConfigTrust(home);
});
after(() => {
  // Assigning undefined to an environment variable would store the text "undefined", so an unset
  // one has to be deleted.
  if (before === undefined) delete process.env.QOR_HOME;
  else process.env.QOR_HOME = before;
  rmSync(root, { recursive: true, force: true });
});

const call = (change: Partial<RememberedCall> = {}): RememberedCall => ({
  toolName: 'write_file',
  args: { path: 'a', text: 'x' },
  source: 'builtin',
  trustOrigin: 'llm-tool-arg',
  ...change,
});
/**
 * The default gives the memory key "file-write-path:a", which builtin tools share. The prefix
 * "edit_file" gives "edit_file:a", the very name that narrowerCallKeys derives for that tool
 * alone.
 */
const onPath = (prefix = 'file-write-path') =>
  approvalMemoryIdentity('a', { kind: 'key', key: `${prefix}:a`, scope: { kind: 'path' } });

const record = (options: Partial<UserApprovalOptions>, about = call()) =>
  recordUserApproval(about, {
    scope: 'project',
    verdictAtApproval: 'medium',
    ...(options.scope !== 'global' && { workingDirectoryIdentity: folderIdentityOf(cwd)! }),
    ...options,
  });
/**
 * Looks up the folder that is at cwd now, not the one that was there when the answer was recorded.
 * undefined means that no answer holds.
 */
const answer = (about = call(), sessionId?: string) => lookupUserApproval(about, { cwd, sessionId })?.decision;

test('a denial wins over an allowance, however wide either is, until it is revoked', async () => {
  await record({ scope: 'global' });
  assert.equal(answer(), 'allow');
  await record({ decision: 'deny' });
  assert.equal(answer(), 'deny');
  const denial = listUserApprovals('stored').find(({ decision }) => decision === 'deny')!;
  await revokeUserApproval(denial.key);
  assert.equal(answer(), 'allow');
  // Revoking keeps the record in the file and replaces its null with a time, whose year begins
  // with 2.
  assert.match(readFileSync(approvalsFilePath(), 'utf8'), /"revokedAt": "2/);
  await assert.rejects(revokeUserApproval('nothing'), { code: 'invalid-key' });
});

test('an answer about a file holds for all tools that write it, and a narrower denial holds against it', async () => {
  const byPath = call({ identity: onPath() });
  await record({}, byPath);
  const edit = call({ toolName: 'edit_file', args: { path: 'a', old: 'x' }, identity: onPath() });
  const found = lookupUserApproval(edit, { cwd })!;
  assert.equal(found.decision, 'allow');
  // Both tools reach the same record through the path, but the digest of the arguments was taken
  // from byPath, so the arguments of edit do not match it.
  assert.deepEqual([isForTheseArguments(found, edit.args), isForTheseArguments(found, byPath.args)], [false, true]);
  // Without a memory key this denial is stored under the exact arguments and the key "a", the
  // first name that narrowerCallKeys yields for byPath. It does not touch edit, whose tool and
  // arguments differ, so the last denial below is what turns that answer.
  await record({ decision: 'deny' }, call({ identity: approvalMemoryIdentity('a', { kind: 'args' }) }));
  assert.equal(answer(byPath), 'deny');
  await record({ decision: 'deny' }, call({ toolName: 'edit_file', identity: onPath('edit_file') }));
  assert.equal(answer(edit), 'deny');
});

test('another folder that takes the name of an allowed one was never allowed anything; what was denied stays denied', async () => {
  await record({});
  await record({ decision: 'deny' }, call({ args: {} }));
  renameSync(cwd, `${cwd}-old`);
  // The path is the same and the folder is not. The key of an allowance includes the folder's file
  // identity and no longer matches; the key of a denial has the real path alone and still does.
  mkdirSync(cwd);
  assert.equal(answer(), undefined);
  assert.equal(answer(call({ args: {} })), 'deny');
});

test('an answer for a conversation ends with it and is never written down', async () => {
  await record({ scope: 'session', sessionId: 'root' });
  await record({ scope: 'session', sessionId: 'child' });
  assert.deepEqual([answer(call(), 'root'), answer(call(), 'other'), answer()], ['allow', undefined, undefined]);
  assert.deepEqual(listUserApprovals('stored'), []);
  // Noted after both answers were stored: what counts is who belongs to the conversation when it
  // is forgotten.
  noteChildSession('child', 'root');
  forgetSessionApprovals('root');
  assert.deepEqual([answer(call(), 'root'), answer(call(), 'child')], [undefined, undefined]);
});

for (const [name, options, message] of [
  ['a risk that nobody knows', { verdictAtApproval: 'critical' }, /Invalid approval risk provenance/],
  ['a project for everywhere', { scope: 'global', projectCwd: '/p' }, /A global approval names no project/],
  ['a conversation for a project', { sessionId: 's' }, /Conversation identity requires session scope/],
  ['no conversation', { scope: 'session' }, /requires its conversation session/],
  ['no folder', { workingDirectoryIdentity: undefined }, /requires its working directory/],
  ['a question that was settled meanwhile', {}, /Approval authority is unavailable/],
] as const) {
  test(`an answer with ${name} is not stored`, async () => {
    const given = { scope: 'project', verdictAtApproval: 'low', ...options } as UserApprovalOptions;
    // The test is for the property, not its value, so the row that sets the folder to undefined
    // really runs without one.
    const place = 'workingDirectoryIdentity' in options ? {} : { workingDirectoryIdentity: folderIdentityOf(cwd)! };
    // Passed in every row, but the others fail before authority is asked. Just the row with empty
    // options gets that far.
    const stale = { isCurrent: () => false };
    await assert.rejects(recordUserApproval(call(), { ...place, ...given }, stale), message);
    assert.equal(answer(), undefined);
  });
}

test('answers that the user has not looked at count for nothing, and damaged ones are not written over', async () => {
  await record({});
  const text = readFileSync(approvalsFilePath(), 'utf8');
  // One added space leaves the JSON valid, so what rejects the file is its changed bytes and not
  // the parser. The lookup then finds nothing, while a write fails and leaves the text as it was.
  writeFileSync(approvalsFilePath(), `${text} `);
  initializeConfigTrust(process.env.QOR_HOME!);
  assert.equal(answer(), undefined);
  await assert.rejects(record({}));
  assert.equal(readFileSync(approvalsFilePath(), 'utf8'), `${text} `);
});

test("a server's tool is remembered as a whole only under the host's own name for it", () => {
  const scope = { kind: 'mcp-tool', serverId: 's', toolName: 't' } as const;
  const memory = { kind: 'key', key: 'k', scope } as const;
  assert.equal(approvalMemoryIdentity(mcpToolApprovalCacheKey(scope), memory)?.scopeKind, 'mcp-tool');
  assert.throws(() => approvalMemoryIdentity('t:other', memory), /does not match its scope/);
  // A fourth property makes the scope invalid before its name is compared, so even the correct
  // cache key does not help.
  const wider = { ...memory, scope: { ...scope, all: true } };
  assert.throws(() => approvalMemoryIdentity(mcpToolApprovalCacheKey(scope), wider), /Invalid tool approval scope/);
});

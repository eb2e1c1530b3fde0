import assert from 'node:assert/strict';
import { afterEach, test } from 'node:test';
import type { ToolInput } from '../tool-execution/contracts.ts';
import { DeleteFileTool } from './delete-file.ts';
import { EditFileTool, MultiEditTool } from './edit-file.ts';
import { GlobFilesTool, ListFilesTool } from './find-files.ts';
import { GrepFilesTool } from './grep-files.ts';
import { ApplyPatchTool } from './apply-patch.ts';
import { ReadFileTool } from './read-file.ts';
import { ViewImageTool } from './image/view-image.ts';
import { toolBench } from './tools.fixture.ts';
import { CopyPathTool } from './transfer/copy-path.ts';
import { ExtractArchiveTool } from './transfer/extract-archive.ts';
import { MoveFileTool } from './transfer/move-file.ts';
import { provideWorkloadBroker, type RouteBinding } from './workload-broker.ts';
import { WriteFileTool } from './write-file.ts';

const { project, text, put, call } = toolBench();

/**
 * Holds the undo function of the latest broker, so that one provided by a test does not outlive
 * it. It does nothing until `container` is first called.
 */
let takeBack = () => {};
afterEach(() => takeBack());

/** A container whose grants are good for one call of one tool. */
function container({ isActive = true, cwd = project }: { isActive?: boolean; cwd?: string } = {}) {
  const sent: [string, ToolInput][] = [];
  // Belongs to one container: a grant used up in one is good again in the next, which the last
  // test relies on.
  const spent = new Set<unknown>();
  const binding: RouteBinding = {
    route: 'disposable-container',
    disposableAuthority: 'workload-broker',
    brokeredWorkloadCapability: 'capability',
    workloadCorrelationAuthority: 'authority',
  };
  takeBack = provideWorkloadBroker(async () => ({
    isWorkloadBrokerActive: () => isActive,
    isActiveWorkloadBrokerCwd: (folder) => folder === cwd,
    resolveBrokeredWorkloadPath: (_capability, path) => `/work/${path}`,
    async executeBrokeredWorkloadRequest(_capability, operation, payload) {
      sent.push([operation, payload]);
      return { output: 'done', isError: false };
    },
    consumeExecutionGrantForBuiltinToolInvocation({ grant, toolName, normalizedInput }) {
      // The grant is the tool name and the normalized input as JSON. A different tool, a different
      // path or a second use gives null.
      const key = JSON.stringify([toolName, normalizedInput]);
      if (grant !== key || spent.has(grant)) return null;
      spent.add(grant);
      return binding;
    },
  }));
  return sent;
}

/**
 * Normalizes the input first, because the broker compares against the normalized form; a grant
 * made from the raw input could differ and be refused.
 */
const granted = (tool: { name: string; normalizeInput(input: ToolInput): ToolInput }, input: ToolInput) => ({
  executionRouteGrant: JSON.stringify([tool.name, tool.normalizeInput(input)]),
});

const change = { oldText: 'a', newText: 'b' };

test('every tool sends one operation into the container and touches nothing here', async () => {
  const sent = container();
  put('a', 'here');
  // The read has to come first: edits are refused for a path the session has not read, in the
  // container too. The expected payloads spell out the defaults that the inputs omit, such as
  // `limit: 1000` for a read.
  for (const [tool, input, operation, payload] of [
    [new ReadFileTool(), {}, 'file.read', { offset: 0, limit: 1000 }],
    [new EditFileTool(), change, 'file.edit', { ...change, replaceAll: false }],
    [
      new MultiEditTool(),
      { replacements: [change] },
      'file.patch',
      { replacements: [{ ...change, replaceAll: false }] },
    ],
    [new WriteFileTool(), { content: 'x' }, 'file.write', { content: 'x' }],
    [new DeleteFileTool(), {}, 'file.delete', {}],
    [new ListFilesTool(), {}, 'file.list', { depth: 2, limit: 200 }],
    [new GlobFilesTool(), { pattern: '*' }, 'file.glob', { pattern: '*', limit: 200 }],
    [
      new GrepFilesTool(),
      { pattern: 'x', include: '*' },
      'file.grep',
      { pattern: 'x', include: '*', caseSensitive: false, limit: 100 },
    ],
  ] as const) {
    const whole = { path: 'a', ...input };
    assert.equal((await call(tool, whole, granted(tool, whole))).output, 'done');
    // `pop` takes the request off the list, so each round compares its own one.
    assert.deepEqual(sent.pop(), [operation, { path: '/work/a', ...payload }]);
  }
  // The local file has the same name as the one in the container and must not have been edited,
  // overwritten or deleted.
  assert.equal(text('a'), 'here');
});

test('what has two paths has both in the container, and a picture comes from there', async () => {
  const sent = container();
  const [input, inside] = [
    { sourcePath: 'a', destinationPath: 'b' },
    { sourcePath: '/work/a', destinationPath: '/work/b' },
  ];
  for (const [tool, asked, operation, payload] of [
    [new MoveFileTool(), input, 'file.move', { ...inside, overwrite: false }],
    [new CopyPathTool(), input, 'file.copy', inside],
    [
      new ExtractArchiveTool(),
      { archivePath: 'a', destinationPath: 'b' },
      'file.extract',
      { archivePath: '/work/a', destinationPath: '/work/b' },
    ],
    [new ViewImageTool(), { path: 'a' }, 'file.read_binary', { path: '/work/a', maxBytes: 25 * 1024 * 1024 }],
  ] as const) {
    const { error } = await call(tool, asked, granted(tool, asked));
    // The broker answers with plain output and no image, so `view_image` must report an error. Its
    // request was sent all the same and is compared below; the size limit is 25 MiB.
    assert.equal(error, tool.name === 'view_image' ? 'binary response was missing validated image bytes' : undefined);
    assert.deepEqual(sent.pop(), [operation, payload]);
  }
});

test('what the container cannot do is refused before anything is sent', async () => {
  const sent = container();
  // The patch text `x` is not even a valid patch, which shows that the route is decided before
  // parsing. The search names both options it cannot pass on instead of silently dropping them.
  for (const [tool, input, error] of [
    [new EditFileTool(), { path: 'unread', ...change }, /read it with read_file in this session first/],
    [new GrepFilesTool(), { pattern: 'x', type: 'ts', context: 2 }, /under the workload broker: type, context\. Retry/],
    [new ApplyPatchTool(), { patch: 'x' }, /^apply_patch is not available in the disposable workload/],
  ] as const) {
    assert.match((await call(tool, input, granted(tool, input))).error!, error);
  }
  assert.deepEqual(sent, []);
});

test('a call runs where its grant says, or nowhere', async () => {
  const read = new ReadFileTool();
  const input = { path: 'a' };
  put('a', 'x');
  container();
  const grant = granted(read, input);
  // With an active broker, a call without a grant does not fall back to the local file, although
  // `a` exists here.
  assert.equal((await call(read, input)).error, 'broker-bound execution grant required');
  // The grant was made for `a`, so it does not fit a call for `b`. That attempt does not spend it,
  // and the next call can still use it.
  assert.equal((await call(read, { path: 'b' }, grant)).error, 'broker-bound execution grant unavailable');
  assert.equal((await call(read, input, grant)).isError, false);
  assert.equal((await call(read, input, grant)).error, 'broker-bound execution grant unavailable');
  // A new container has no spent grants, so the refusal comes from the folder and not from the
  // earlier use.
  container({ cwd: '/elsewhere' });
  assert.equal((await call(read, input, grant)).error, 'cwd binding mismatch');
  container({ isActive: false });
  assert.equal((await call(read, input, grant)).error, 'broker became inactive');
  // With the broker inactive and no grant given, the call runs here and reads the local file.
  assert.equal((await call(read, input)).isError, false);
});

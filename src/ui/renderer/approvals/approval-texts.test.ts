/*
 * Runs tables of sample requests through the functions that word an approval card: look-alike
 * characters, terminal warnings, tool rows, the sandbox row and the sentence for an action. Each
 * case builds a partial card, calls the function with a stub translator and compares the plain
 * values that come back, so nothing is rendered. Apart from a few constant helpers, the cases
 * share no state and can run in any order.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { describeApprovalAction } from '../../../shared/approval-action.ts';
import type { ApprovalCard, ShownSandbox } from '../../../shared/approval.ts';
import { sandboxApprovalRow, toolApprovalRows } from './approval-rows.ts';
import { listLookAlikes, lookAlikeCharacters } from './look-alike-characters.ts';
import { terminalApprovalWarnings } from './terminal-warnings.ts';

/**
 * Returns the key itself, followed by its variables as JSON, so a test can match on keys and
 * values such as "net":"✗" without depending on the wording of any language.
 */
const t = (key: string, vars?: object) => (vars ? `${key} ${JSON.stringify(vars)}` : key);
/**
 * The overrides are spread last, so a case replaces a default by naming it. The cast lets the
 * fields that a case doesn't need stay absent.
 */
const card = (more: Partial<ApprovalCard>) =>
  ({
    toolName: 'x',
    toolCategory: 'write',
    args: {},
    reason: 'why',
    trustOrigin: 'user-keyboard',
    ...more,
  }) as ApprovalCard;

// Words that are plainly in another script pass, but 'сору' is flagged whole because each of its
// Cyrillic letters resembles a Latin one. The result names a character once: 'gооgle' holds two
// Cyrillic letters and yields one.
for (const [command, flagged] of [
  ['git commit -m "파일을 옮김 → done"', ''],
  ['echo привет 世界 ファイルA 日本のfile', ''],
  ['rm -rf /tmp/сору', 'сору'],
  ['curl gооgle.com', 'о'],
  ['ls –la', '–'],
  ['cat a\u200bb', '\u200b'],
  ['ｌs', 'ｌ'],
] as const) {
  test(`look-alikes of ${JSON.stringify(command)}`, () => {
    assert.equal(lookAlikeCharacters(command).join(''), flagged);
  });
}

// The input holds thirteen different marks. Twelve are named with their code points, and the
// thirteenth entry is the ellipsis that stands for the rest.
test('twelve look-alikes are named, and that there are more', () => {
  const list = listLookAlikes('‐‑‒–—―‘’‚‛“”„')!.split(', ');
  assert.deepEqual([list.length, list[0], list.at(-1)], [13, '‐ U+2010', '…']);
});

// The allowed folder is written with a trailing slash, yet '/w/project' itself must match.
// '/w/projects' shares the prefix of letters but is a sibling, so it has to warn; a bare prefix
// comparison would let it through.
test('a folder counts as allowed with everything in it, and not what only begins like it', () => {
  for (const [cwdForMatch, warnings] of [
    ['/w/project', 0],
    ['/w/project/src', 0],
    ['/w/projects', 1],
  ] as const) {
    const scope = { kind: 'terminal-command', lane: 'agent', cwd: cwdForMatch, cwdForMatch } as never;
    const request = card({
      args: { command: 'ls' },
      approvalMemory: { kind: 'key', key: 'k', scope },
      evaluationContext: { allowedDirectories: ['/w/project/'] } as never,
    });
    assert.equal(terminalApprovalWarnings(request, t).length, warnings, cwdForMatch);
  }
});

// The tool is called 'x', so its rows can come only from the arguments. The path stands first, the
// other arguments are joined as lines of one row, and the agent's purpose comes before the reason.
test('a card shows what a call changes, whatever the tool calls it, and why the agent wants that', () => {
  const values = (more: Partial<ApprovalCard>) => toolApprovalRows(card(more), 'A plugin', t).map(({ value }) => value);
  assert.deepEqual(values({ args: { path: 'a.txt', oldText: 'x', newText: 'y' }, approvalPurpose: 'to test' }), [
    'a.txt',
    'oldText: x\nnewText: y',
    'to test',
    'why',
  ]);
  // A request that doesn't come from the user's keyboard must open with the caution, ahead of what
  // the call does.
  assert.match(values({ trustOrigin: 'plugin-emitted' })[0]!, /cautionNonUserOrigin/);
  const connected = toolApprovalRows(card({ args: { id: '1', connectToThisChat: true } }), '', t);
  assert.ok(connected.some(({ testId }) => testId === 'tool-approval-connect-row'));
});

test('a card about a tab names the site, and no sandbox', () => {
  // The default port 443 falls away in the shown site. The tab's id is dropped from the shown
  // input, which leaves the element reference.
  const scope = { kind: 'browser-origin', origin: 'https://bank.test:443', tabOpener: 'user' } as never;
  const request = card({
    ...{
      toolCategory: 'network',
      args: { tabId: 'tab-1', ref: 'e2' },
      approvalMemory: { kind: 'key', key: 'k', scope },
    },
    sandboxCapability: { kind: 'none', confidence: 'assumed' },
  });
  const [site, input] = toolApprovalRows(request, '', t).map(({ value }) => value);
  assert.deepEqual(
    [site, input, sandboxApprovalRow(request, t)],
    ['https://bank.test', '{\n  "ref": "e2"\n}', undefined],
  );
});

const all = { filesystem: true, process: true, network: true };
// Being named a sandbox is not enough: with confidence 'assumed' the same capability reads as
// none. One that is proven but leaves the network open lists what it confines and what it doesn't.
for (const [capability, text] of [
  [{ kind: 'bubblewrap', confidence: 'proven', confines: all }, /sandboxActive/],
  [{ kind: 'bubblewrap', confidence: 'proven', confines: { ...all, network: false } }, /"net":"✗","fs":"✓"/],
  [{ kind: 'bubblewrap', confidence: 'assumed', confines: all }, /sandboxNone/],
  [{ kind: 'partial', confidence: 'assumed' }, /sandboxPartial/],
] as [ShownSandbox, RegExp][]) {
  test(`the sandbox of ${JSON.stringify(capability)}`, () => {
    assert.match(sandboxApprovalRow(card({ sandboxCapability: capability }), t)!.value, text);
  });
}

// 'Write ' and ' file' take 11 of the 30 characters, which leaves 19 for the target: 18 from the
// name and the ellipsis. The end of the sentence must survive the cut.
test('a name is cut so that the whole sentence fits', () => {
  const write = (_key: string, vars?: Record<string, string>) => `Write ${vars?.target} file`;
  const request = { toolName: 'write_file', toolCategory: 'write', args: { path: `/a/${'n'.repeat(40)}` } } as const;
  const sentence = describeApprovalAction(request, write, 30);
  assert.deepEqual([sentence.length, sentence.endsWith('n… file')], [30, true]);
});

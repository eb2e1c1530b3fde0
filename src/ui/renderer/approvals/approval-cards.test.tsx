/*
 * Tests the approval card as a user meets it: by its keys, its buttons, its rule form and a
 * server's form. show() renders a queue with a fake host whose record channel gives a chosen
 * result, and returns what the tests compare: the answers given, the keys that left the card, and
 * the first record sent. The requests are all made from one plain write request with a few fields
 * changed.
 */
import { cleanup, render, screen } from '@testing-library/react';
import { userEvent } from '@testing-library/user-event';
import assert from 'node:assert/strict';
import { afterEach, test } from 'node:test';
import { installFakeHost, setUserActivation } from '../../../../test/fake-host.ts';
import type { IpcResult } from '../../../contract/ipc-result.ts';
import type { ApprovalCard } from '../../../shared/approval.ts';
import { PERMISSIONS } from '../../../shared/ipc-channels.ts';
import { ApprovalLaneCard, type ApprovalLaneCardProps } from './approval-lane-card.tsx';

// Testing Library cleans up by itself only where afterEach is global; node:test exports it
// instead, so without this line cards of earlier tests would stay and test ids would match twice.
afterEach(cleanup);

const write: ApprovalCard = {
  id: 'r1',
  nonce: 'n',
  hmac: 'h',
  category: 'tool',
  toolName: 'write_file',
  toolCategory: 'write',
  args: { path: '/w/a.txt', content: 'x' },
  reason: 'It changes a file.',
  createdAt: 0,
  sessionId: 's',
  projectCwd: '/w',
};
/**
 * Keeps the tool fields of write, but has no allow-session among its choices, though its host
 * lists session as a scope.
 */
const egress: ApprovalCard = {
  ...write,
  kind: 'egress-host',
  allowedChoices: ['allow-once', 'deny-once'],
  durableApprovalRecordAllowed: false,
  egressHost: { host: '::1', port: 443, network: 'local', scopes: ['session'], rule: 'Network([::1]:443)' },
};

/**
 * recorded is the host's reply to each record call; by default every store succeeds.
 */
function show(request: ApprovalCard, more: Partial<ApprovalLaneCardProps> = {}, recorded: IpcResult = { ok: true }) {
  setUserActivation(true);
  const host = installFakeHost({ [PERMISSIONS.userApprovalRecord]: () => recorded });
  const decided: unknown[][] = [];
  const outside: string[] = [];
  render(
    <div role="presentation" onKeyDown={({ key }) => outside.push(key)}>
      <ApprovalLaneCard
        queue={[request]}
        conversationLabel=""
        onDecide={(...answer) => decided.push(answer)}
        {...more}
      />
    </div>,
  );
  const entry = () => host.argsOf(PERMISSIONS.userApprovalRecord)[0]?.[0] as Record<string, unknown> | undefined;
  // Letters reach the card only from inside it, so focus goes to its element with tabindex -1,
  // which the Tab key does not stop at.
  const focusCard = () =>
    screen.getByTestId('approval-lane-card').querySelector<HTMLElement>('[tabindex="-1"]')!.focus();
  return { decided, outside, entry, focusCard, user: userEvent.setup() };
}

// Each row is name, keys, request and expected answers; an empty list means the keys must decide
// nothing.
for (const [name, key, request, answers] of [
  ['A allows once', 'a', write, [['allow-once', undefined]]],
  ['D denies', 'd', write, [['deny-once', undefined]]],
  ['Escape denies', '{Escape}', write, [['deny-once', undefined]]],
  ['Escape does not answer what needs an explicit answer', '{Escape}', { ...write, requireExplicit: true }, []],
  ['no letter opens a folder', 'ad', { ...write, kind: 'out-of-allowed-dir' }, []],
  [
    'the arrows lead to the other answers',
    '{ArrowRight}{ArrowRight}{ArrowRight}{ArrowRight}{Enter}',
    write,
    [['allow-once', undefined]],
  ],
] as [string, string, ApprovalCard, unknown[][]][]) {
  test(`keys of a card: ${name}`, async () => {
    const { decided, outside, focusCard, user } = show(request);
    focusCard();
    await user.keyboard(key);
    assert.deepEqual(decided, answers);
    // Even keys that give no answer must not leave the card, so that nothing around it reacts;
    // Enter alone may be heard outside.
    assert.deepEqual(
      outside.filter((heard) => heard !== 'Enter'),
      [],
    );
  });
}

test('while the conversation changes, no card answers', async () => {
  const { decided, outside, focusCard, user } = show(write, { interactionLocked: true });
  focusCard();
  await user.keyboard('ad{Escape}');
  assert.equal(screen.getByTestId<HTMLButtonElement>('approve-button').disabled, true);
  // A locked card still swallows its keys: no answer, and nothing heard outside.
  assert.deepEqual([decided, outside], [[], []]);
});

test('one card at a time, with the number of those that wait', () => {
  show(write, { queue: [write, egress, write] });
  const depth = screen.getByTestId('approval-dock-queue-depth');
  // Three in the queue: the first is shown, so the label counts 3 - 1 = 2.
  assert.deepEqual([depth.textContent, depth.getAttribute('aria-label')], ['1 / 3', 'Further requests waiting: 2']);
});

test('an answer for the conversation is stored before it is given', async () => {
  const { decided, entry, user } = show(write);
  await user.click(screen.getByTestId('allow-session-button'));
  assert.deepEqual(decided, [['allow-session', undefined]]);
  const { intent, ...saved } = entry()!;
  // The arguments are stored as text with sorted keys: content comes before path, though write
  // names path first.
  assert.deepEqual(saved, {
    requestId: 'r1',
    toolName: 'write_file',
    args: '{"content":"x","path":"/w/a.txt"}',
    source: 'builtin',
    decision: 'allow',
    scope: 'session',
    verdictAtApproval: 'medium',
    nlJustification: null,
  });
  assert.deepEqual(intent, { inputOrigin: 'user-keyboard', userActivation: true });
});

test('what could not be stored is not answered, except in a home that stores nothing', async () => {
  const refused = show(write, {}, { ok: false, error: 'verdict-mismatch' });
  await refused.user.click(screen.getByTestId('allow-session-button'));
  assert.match(screen.getByRole('alert').textContent, /could not be saved/);
  assert.deepEqual(refused.decided, []);
  // The failed store blocks the lasting answer only; a denial still goes through on the same card.
  await refused.user.click(screen.getByTestId('deny-button'));
  assert.deepEqual(refused.decided, [['deny-once', undefined]]);
  // The first card must go, or allow-session-button would be found twice.
  cleanup();
  const homeless = show(write, {}, { ok: false, error: 'home-folder-refused' });
  await homeless.user.click(screen.getByTestId('allow-session-button'));
  // With this error the card falls back from the session to a single permission.
  assert.deepEqual(homeless.decided, [['allow-once', undefined]]);
});

test('a rule that the user writes is saved as it was written', async () => {
  const shellRule = {
    dialect: 'bash',
    exactRule: 'Bash(npm test)',
    denyRule: null,
    denyAllowed: false,
    projectCwd: '/w',
    projectRoot: '/w',
    sessionAllowed: true,
    persistentAllowed: true,
  } as const;
  const { decided, entry, user } = show({ ...write, toolName: 'bash', toolCategory: 'shell', shellRule });
  await user.click(screen.getByRole('button', { name: 'Always' }));
  await user.click(await screen.findByRole('menuitem', { name: 'Write a rule…' }));
  const field = screen.getByRole('textbox', { name: 'Rule' });
  // Empties the field, so that the saved pattern is only what is typed next.
  await user.clear(field);
  await user.type(field, 'Bash(npm run d*)');
  await user.selectOptions(screen.getByRole('combobox', { name: 'Holds' }), 'project');
  await user.click(screen.getByRole('button', { name: 'Save and allow' }));
  assert.deepEqual(entry()!.rule, { action: 'allow', scope: 'project', pattern: 'Bash(npm run d*)' });
  // The record carries the lasting rule; the answer itself covers this one request.
  assert.deepEqual(decided, [['allow-once', undefined]]);
});

test('a connection in the own network is allowed for now at most', async () => {
  const { decided, user } = show(egress);
  assert.equal(screen.getByTestId('egress-approval-target').textContent, '[::1]:443');
  assert.ok(screen.getByTestId('egress-approval-local-warning'));
  await user.click(screen.getByTestId('allow-session-button'));
  // The choice stays allow-once, which is one of allowedChoices; egressScope carries how long it
  // holds.
  assert.deepEqual(decided, [['allow-once', undefined, { egressScope: 'session' }]]);
});

test('a damaged connection request can only be denied', async () => {
  // Drops only the host, so kind still says egress-host with no target to show.
  const { egressHost: _lost, ...damaged } = egress;
  const { decided, user } = show(damaged);
  assert.equal(screen.queryByTestId('approve-button'), null);
  await user.click(screen.getByTestId('deny-button'));
  assert.deepEqual(decided, [['deny-once', undefined]]);
});

test('a site is answered once', async () => {
  const { decided, user } = show({ ...write, browserSite: { url: 'https://a.test/x', site: 'a.test' } });
  const allow = screen.getByRole('button', { name: 'Allow this site' });
  // Two clicks on the same button must give one answer.
  await user.dblClick(allow);
  assert.deepEqual(decided, [['allow-once', undefined, { browserSiteChoice: 'this-site' }]]);
});

test("a server's form is allowed once it is filled in", async () => {
  const properties = { size: { enum: ['S', 'M'], title: 'Size' } };
  const { decided, focusCard, user } = show({
    ...write,
    category: 'agent-action',
    toolName: 'mcp:shop:elicitation',
    toolCategory: 'meta',
    args: { message: 'Which size?', requestedSchema: { type: 'object', properties, required: ['size'] } },
  });
  focusCard();
  await user.keyboard('a');
  // size is required and still empty, so the letter gives no answer.
  assert.deepEqual(decided, []);
  await user.selectOptions(screen.getByTestId('mcp-elicitation-field-size'), 'M');
  await user.click(screen.getByTestId('approve-button'));
  // The filled-in values travel with the answer as elicitationContent.
  assert.deepEqual(decided, [['allow-once', undefined, { elicitationContent: { size: 'M' } }]]);
});

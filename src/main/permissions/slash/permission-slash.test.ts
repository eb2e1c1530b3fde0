/*
 * Checks the permission commands of the chat in two stages. The table and the origin test call
 * dispatchPermissionSlash, which turns text into a command or an error; the longer test sends
 * argument text through runPermissionCommand and matches the answers. Its rows run one after the
 * other on one temporary home, so a folder or rule saved by one row is seen by those after it. The
 * last test lets the rebuilding of the reviewer fail and looks at the mode left in the settings.
 */
import assert from 'node:assert/strict';
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { initializeConfigTrust } from '../../home/trust/config-trust.ts';
import { temporaryHome } from '../../home/temporary-home.fixture.ts';
import { managerOf } from '../permission-manager.fixture.ts';
import { runPermissionCommand } from './permission-slash-answers.ts';
import { dispatchPermissionReviewerCommandWithRewire } from './permission-slash-commands.ts';
import { dispatchPermissionSlash } from './permission-slash.ts';
import { readPermissionSettings } from '../settings/permission-settings.ts';
import { updateAdditionalDirectories } from '../settings/workspace-removal.ts';

// A pattern stands for a refusal, an object for the parsed command. Some rows mark limits:
// --last=5000 is accepted and cut to 1000, while --last=0 is refused. '/allowance' has to fail on
// the grammar instead of being read as '/allow' with more text.
for (const [input, expected] of [
  ['/allow', /missing sentence/],
  ['/allow  only reading ', { verb: 'allow', sentence: 'only reading' }],
  ['/allowance', /grammar/],
  ['/permission frob', /unknown subcommand 'frob' — expected mode/],
  [
    '/permission dir allow "My Projects/app" --ack-warnings',
    { verb: 'allow', path: 'My Projects/app', session: false, acknowledgeWarnings: true },
  ],
  ['/permission dir allow "a\\"b', /unterminated quoted/],
  ['/permission dir allow a b', /single path \(got 2\)/],
  ['/permission dir deny x --session', /not valid for deny/],
  ['/permission audit show --last=5000', { verb: 'show', last: 1000 }],
  ['/permission audit show --last=0', /positive integer/],
  ['/permission audit verify --last=50', /only valid for 'show'/],
  ['/permission mode auto --durable', { verb: 'mode', mode: 'auto', durable: true }],
  ['/permission mode auto now', /extra argument\(s\): now/],
  ['/permission rules list extra', /^usage/],
  [
    '/permission rules add allow "Bash(git status)"',
    { verb: 'rules', sub: 'add', action: 'allow', pattern: 'Bash(git status)' },
  ],
  ['/permission hooks accept', /requires a hook name/],
] as const) {
  test(`the command ${input}`, () => {
    const slash = dispatchPermissionSlash(input, 'user-keyboard');
    // If a command is accepted where a refusal was expected, its kind is matched instead, so the
    // failed test shows what it was taken for.
    if (expected instanceof RegExp) assert.match(slash.kind === 'parse-error' ? slash.error : slash.kind, expected);
    else assert.deepEqual('cmd' in slash ? slash.cmd : slash, expected);
  });
}

test('only what the user typed is read', () => {
  // The text alone would be a valid command, so the refusal can come only from the origin.
  const slash = dispatchPermissionSlash('/permission mode allow', 'queue-auto');
  assert.deepEqual(slash, { kind: 'rejected-non-user-origin', sanitized: 'permission mode allow' });
});

test('permissions are commanded from the chat', async (t) => {
  const home = temporaryHome(t);
  const folder = join(home, 'workspace', 'a b');
  mkdirSync(folder, { recursive: true });
  initializeConfigTrust(home);
  const opened: string[] = [];
  const permissionManager = managerOf({ permissionsFilePath: join(home, 'permissions.json') });
  const workspace = {
    allowDirectory: (path: string) => updateAdditionalDirectories((folders) => [...folders, path]),
    // Answers nothing, which 'dir deny' has to report as a failed update and not as a success.
    denyDirectory: async () => undefined,
  };
  const conversation = { addSessionAdditionalDirectory: (path: string) => void opened.push(path) };
  const run = (args: string) => runPermissionCommand(args, conversation, { permissionManager, workspace });

  // The order of the rows matters: the deny rule is added, listed and removed, and the same
  // removal then finds no such rule. In the first pattern [^]* also runs across line breaks.
  for (const [args, answer] of [
    ['', /Permission mode: strict[^]*A model reviews[^]*- [~/]/],
    ['mode default', /Permission mode: default/],
    [`dir allow "${folder}" --session`, /for this conversation/],
    [`dir allow "${folder}"`, /Opened for the agent/],
    ['dir list', /a b/],
    ['dir allow /', /holds everything/],
    ['dir deny /nowhere', /workspace lifecycle update failed/],
    ['rules add deny "Network(a.test)"', /Rule saved: deny Network/],
    ['rules add allow "Bash(sudo ls)"', /refused allow prefix/],
    ['rules list', /^- deny Network\(a\.test\)$/],
    ['rules remove deny "Network(a.test)"', /removed/],
    ['rules remove deny "Network(a.test)"', /no such rule/],
    ['reviewer mode disabled', /No model reviews/],
    ['reviewer mode rule', /expected llm\|disabled/],
    ['hooks list', /no hooks/],
    ['audit verify', /No decisions/],
  ] as const) {
    assert.match(await run(args), answer, args);
  }
  // Two rows allow the same folder, but only the one with --session may reach the conversation.
  assert.deepEqual(opened, [folder]);
});

test('a reviewer that cannot be built keeps the settings that it had', async (t) => {
  temporaryHome(t);
  const built: string[] = [];
  const result = await dispatchPermissionReviewerCommandWithRewire(
    { verb: 'mode', value: 'disabled' },
    async ({ mode }) => {
      // Noted before the throw, so that the failed attempt counts too: 'disabled' and then 'llm'
      // shows that the former mode was built again.
      built.push(mode);
      if (mode === 'disabled') throw new Error('broken');
    },
  );
  assert.deepEqual(result, { ok: false, error: 'reviewer-rewire-failed: broken' });
  assert.deepEqual([built, readPermissionSettings().permissions.reviewer.mode], [['disabled', 'llm'], 'llm']);
});

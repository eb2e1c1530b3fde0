/*
 * Runs the terminal manager with real shells in a temporary home and checks the life of a
 * terminal: start, reports, joining, replay, refusal and shutdown. A setup function points the
 * environment of the test process to that home, builds a manager that collects output and exits,
 * and undoes it all at the end. The tests then type lines and wait for the block that each line
 * opens. As the environment is shared by the whole process, these tests must not run side by side.
 */
import assert from 'node:assert/strict';
import { existsSync, readdirSync } from 'node:fs';
import { mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test, type TestContext } from 'node:test';
import { Emitter } from '../../shared/event.ts';
import type { TerminalExitEvent, TerminalSpawnResult } from '../../shared/terminal-session.ts';
import { TerminalManager } from './terminal-manager.ts';
import type { TerminalRecord } from './terminal-record.ts';

const TAB = 'terminal:0123abcd-1';

async function terminals(t: TestContext, shell = '/bin/bash') {
  const home = await mkdtemp(join(tmpdir(), 'qor-terminal-'));
  await mkdir(join(home, 'tmp'));
  // Kept for the clean-up, since the lines below change the environment of the test process
  // itself.
  const { HOME, SHELL, TMPDIR, ZDOTDIR } = process.env;
  Object.assign(process.env, { HOME: home, SHELL: shell, TMPDIR: join(home, 'tmp') });
  delete process.env['ZDOTDIR'];
  let output = '';
  const exits: TerminalExitEvent[] = [];
  const exited = new Emitter<void>();
  const manager = new TerminalManager({
    // Takes any string as it is, and the temporary home if there is none, so no project has to be
    // authorized.
    checkCwd: (cwd) => ({ ok: true, cwd: typeof cwd === 'string' ? cwd : home }),
    events: {
      data: (_window, { chunk }) => void (output += chunk),
      exit: (_window, event) => {
        exits.push(event);
        exited.fire();
      },
      control: () => {},
    },
  });
  // The order matters: the shells end first, then the environment is put back, and the home is
  // removed last, when they no longer use it.
  t.after(async () => {
    await manager.shutdownTerminals();
    for (const [name, value] of Object.entries({ HOME, SHELL, TMPDIR, ZDOTDIR })) {
      // Assigning undefined would store the text "undefined", so a variable that was not set has
      // to be deleted.
      if (value === undefined) delete process.env[name];
      else process.env[name] = value;
    }
    await rm(home, { recursive: true, force: true, maxRetries: 5 });
  });
  // The given fields come last and replace the usual ones, even with undefined, which is how a
  // case can take the purpose away.
  const open = (more = {}) =>
    manager.spawnTerminal({ tabId: TAB, lane: 'manual', purpose: 'workspace', ownerWindowId: 1, ...more });
  const recordOf = (result: TerminalSpawnResult) => {
    assert.ok(result.ok, JSON.stringify(result));
    return manager.liveRecord(result.session, 1)!;
  };
  return { manager, home, exits, exited, open, recordOf, output: () => output };
}

/** Settles with the change that makes it true. */
const until = (record: TerminalRecord, isSo: () => boolean) =>
  new Promise<void>((resolve) => {
    const look = () => {
      if (!isSo()) return;
      stop();
      resolve();
    };
    // Subscribes before the first look, so no change is lost in between, and so that stop exists
    // when that look succeeds at once.
    const stop = record.blocks.subscribe(look);
    look();
  });

async function run(manager: TerminalManager, record: TerminalRecord, line: string) {
  // The number must be read before the line is written; afterwards the shell may already have
  // opened the block. This expects a shell that waits at its prompt.
  const id = record.blocks.nextBlockId();
  assert.deepEqual(manager.writeTerminalInput(record.ref, 1, `${line}\r`), { ok: true });
  await until(record, () => record.blocks.get(id)?.status === 'done');
  return record.blocks.get(id)!;
}

for (const shell of ['/bin/bash', '/usr/bin/zsh']) {
  // Either false or the reason for skipping, as the test runner takes both.
  const isMissing = !existsSync(shell) && `${shell} is not installed`;
  test(`${shell} starts as the user set it up, and reports its commands`, { skip: isMissing }, async (t) => {
    const { manager, home, open, recordOf } = await terminals(t, shell);
    await writeFile(
      join(home, '.bash_profile'),
      'export OWN=bash\nPROMPT_COMMAND=own_prompt\nown_prompt() { LAST=$?; }\n',
    );
    // The user's own ZDOTDIR leads to a second folder, so the .zshrc below is found only if this
    // file is still obeyed.
    await writeFile(join(home, '.zshenv'), 'export ZDOTDIR="$HOME/zsh"\n');
    await mkdir(join(home, 'zsh'));
    await writeFile(
      join(home, 'zsh', '.zshrc'),
      'export OWN=zsh\nown_prompt() { LAST=$?; }\nprecmd_functions=(own_prompt)\n',
    );
    const record = recordOf(await open());
    // The start-up files are in place by now, since the shell reads them once, before this prompt.
    await until(record, () => record.blocks.promptState() === 'ready');
    assert.equal(record.blocks.reportedShellPid(), record.parts.pty.pid);
    assert.ok(record.blocks.supportsEditLineQuery());

    // A semicolon, a percent sign, a space and a letter outside ASCII: each could be garbled when
    // the shell reports its folder or command.
    const folder = join(home, 'a;b%c 한');
    // The parentheses make a subshell, so 7 becomes the exit code without ending the shell.
    const made = await run(manager, record, `mkdir '${folder}' && cd '${folder}' && (exit 7)`);
    assert.deepEqual([made.exitCode, made.command], [7, `mkdir '${folder}' && cd '${folder}' && (exit 7)`]);
    // LAST is set by the user's own prompt function. A 7 shows that it ran and still saw the exit
    // code of the line before, undisturbed by the reports.
    const { output, cwd } = await run(manager, record, ' echo "$LAST $OWN ${ZDOTDIR-unset} $TERM"');
    // bash has no ZDOTDIR at the end, and zsh has the one from the user's .zshenv.
    const [name, own] = shell.endsWith('zsh') ? ['zsh', join(home, 'zsh')] : ['bash', 'unset'];
    assert.deepEqual([output.trim().split('\n')[0], cwd], [`7 ${name} ${own} xterm-256color`, folder]);

    const secrets = readdirSync(join(home, 'tmp'), { recursive: true }).map(String);
    assert.ok(!secrets.some((file) => file.endsWith('nonce')), 'the secret is gone once the shell has it');
    const seen = await run(manager, record, 'set; env');
    // Listing all variables may show the name of the nonce, but then with a placeholder in the
    // output instead of its value.
    assert.ok(!seen.output.includes('__qor_nonce=') || seen.output.includes('[terminal-nonce]'));
    manager.killTerminal(`${TAB}/manual`);
    await record.gone;
    // Files may go a little later than the shell, so this looks again until the folder is empty.
    while (readdirSync(join(home, 'tmp')).length > 0) await new Promise((resolve) => setImmediate(resolve));
  });
}

test('a tab has one shell: requests join it, a closed one is waited for, and other windows get nothing', async (t) => {
  const { manager, open, recordOf, output, exits } = await terminals(t);
  // Both requests are made before either has its shell. The first starts it, and the second gets
  // the same session, marked as replayed.
  const [first, second] = await Promise.all([open(), open()]);
  const record = recordOf(first);
  assert.ok(first.ok && second.ok);
  assert.deepEqual([first.replayed, second.replayed], [false, true]);
  assert.equal(second.session.terminalSessionId, first.session.terminalSessionId);
  await until(record, () => record.blocks.promptState() === 'ready');
  // The sum is worked out by the shell, so "shown-42" can come from its output but not from the
  // typed line.
  await run(manager, record, 'echo shown-$((6*7))');

  // Only what arrives after this point counts, which proves that joining sends the earlier output
  // again.
  const before = output().length;
  const again = await open();
  assert.ok(again.ok && again.replayed);
  assert.match(output().slice(before), /shown-42/);
  assert.deepEqual(await open({ ownerWindowId: 2 }), {
    ok: false,
    reason: 'bad-request',
    message: 'terminal tab belongs to another window',
  });
  const stale = { ok: false, error: 'stale-terminal-session' };
  assert.deepEqual(manager.writeTerminalInput(record.ref, 2, 'x'), stale);
  // One character more than 1 MiB.
  assert.deepEqual(manager.writeTerminalInput(record.ref, 1, 'x'.repeat(1024 * 1024 + 1)), {
    ok: false,
    error: 'invalid-params',
  });

  // The end is deliberately not awaited here: the request that follows has to cope with a shell
  // that is still closing, and get a new session.
  manager.killTerminal(`${TAB}/manual`);
  const next = recordOf(await open());
  assert.notEqual(next.ref.terminalSessionId, record.ref.terminalSessionId);
  assert.deepEqual(manager.writeTerminalInput(record.ref, 1, 'x'), stale);
  // The old shell has reported its exit once by the time the new one is there.
  assert.equal(exits.length, 1);

  manager.releaseWindowTerminals(1);
  await next.gone;
  assert.equal(exits.length, 2);
});

// What is wrong with each request, and the exact refusal. The folder in the last case passes the
// setup's own check, so its refusal comes from a later step of the start.
for (const [name, request, reason, message] of [
  ['no tab', { tabId: '' }, 'bad-request', 'missing tabId'],
  ['a tab of another kind', { tabId: 'folder:0123abcd-1' }, 'bad-request', 'tabId is not a terminal tab id'],
  ['no lane', { lane: 'other' }, 'bad-request', 'invalid terminal lane'],
  ['an agent lane without a conversation', { lane: 'agent' }, 'no-terminal', 'terminal has no owning conversation'],
  [
    'no purpose',
    { purpose: undefined },
    'bad-request',
    'a host terminal mount declares its purpose; a conversation terminal has none',
  ],
  [
    'a folder that is not there',
    { cwd: '/nowhere/at/all' },
    'spawn-failed',
    'terminal cwd must be an existing absolute directory',
  ],
] as const) {
  test(`${name}: no terminal`, async (t) => {
    const { open, home } = await terminals(t);
    assert.deepEqual(await open(request), { ok: false, reason, message });
    // A refused request leaves no temporary files behind.
    assert.deepEqual(readdirSync(join(home, 'tmp')), []);
  });
}

test('a shutdown ends shells that will not end, and nothing starts afterwards', async (t) => {
  const { manager, home, open } = await terminals(t);
  // The result is 0, as there was no terminal to end.
  assert.equal(await manager.shutdownTerminals(), 0);
  assert.deepEqual(await open(), {
    ok: false,
    reason: 'spawn-failed',
    message: 'Terminal shutdown is already in progress',
  });
  // A second manager is needed, because the first one refuses every start from now on.
  const other = await terminals(t);
  const record = other.recordOf(await other.open());
  await until(record, () => record.blocks.promptState() === 'ready');
  // The shell ignores the hang-up and terminate signals, so a polite request cannot end it. It
  // writes down its pid for the check below.
  await run(other.manager, record, `trap '' HUP TERM; echo $$ > '${join(home, 'pid')}'`);
  assert.equal(await other.manager.shutdownTerminals(60_000), 1);
  const pid = Number(await readFile(join(home, 'pid'), 'utf8'));
  // Signal 0 sends nothing and just asks whether the process exists; ESRCH says that it does not.
  assert.throws(() => process.kill(pid, 0), { code: 'ESRCH' });
});

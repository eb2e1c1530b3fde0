/*
 * Checks when crash dumps may leave the machine, and what a real dump contains. The first tests
 * pass a fake reporter to startCrashReporting and look at the options it receives. The last one
 * lets a child process die for lack of memory and reads the file it leaves behind.
 */
import assert from 'node:assert/strict';
import { spawnSync } from 'node:child_process';
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test, type TestContext } from 'node:test';
import { type CrashReporterOptions, startCrashReporting } from './crash-reporting.ts';

function folderFor(t: TestContext): string {
  const folder = mkdtempSync(join(tmpdir(), 'qor-crash-'));
  t.after(() => rmSync(folder, { recursive: true, force: true }));
  return folder;
}

const endpoint = 'https://crash.example/';

// Upload needs all three: a run that may send, the user's consent and an https address. Each row
// after the first takes away exactly one of them.
for (const [name, remoteReporting, crashReportingEnabled, crashReportEndpoint, uploaded] of [
  ['the user says so and names a safe address', true, true, endpoint, true],
  ['the user has not said so', true, false, endpoint, false],
  ['this run may send nothing', false, true, endpoint, false],
  ['the address is read by others on the way', true, true, 'http://crash.example/', false],
] as const) {
  test(`dumps ${uploaded ? 'are sent when' : 'stay here when'} ${name}`, async (t) => {
    const started: CrashReporterOptions[] = [];
    const { started: isStarted } = await startCrashReporting({
      userDataPath: folderFor(t),
      telemetry: { enabled: false, crashReportingEnabled, crashReportEndpoint },
      remoteReporting,
      setDumpFolder() {
        throw new Error('no disk'); // disturbs nothing of what follows
      },
      crashReporter: { start: (options) => void started.push(options) },
    });
    assert.ok(isStarted);
    const [options] = started;
    // A refused address must be missing altogether, not merely go unused beside `uploadToServer:
    // false`.
    assert.deepEqual([options?.uploadToServer, options?.submitURL], uploaded ? [true, endpoint] : [false, undefined]);
  });
}

test('a process that dies leaves a dump without its environment', (t) => {
  const folder = folderFor(t);
  // The child gets the module as an absolute file URL, since an inline script has no folder of its
  // own to resolve against. JSON.stringify makes it a quoted literal.
  const module = JSON.stringify(new URL('./crash-reporting.ts', import.meta.url).href);
  const script = `
    const { startCrashReporting } = await import(${module});
    const telemetry = { enabled: false, crashReportingEnabled: false };
    await startCrashReporting({ userDataPath: ${JSON.stringify(folder)}, telemetry, remoteReporting: false });
    const all = []; for (;;) all.push(new Array(1e5).fill(1.5));`;
  // The loop keeps every array of 100,000 numbers reachable, so a heap limited to 24 MB soon fills
  // and V8 ends the process with a fatal error, which no catch block can intercept.
  const args = ['--max-old-space-size=24', '--input-type=module', '-e', script];
  spawnSync(process.execPath, args, { env: { ...process.env, SOME_KEY: 'sk-secret' } });
  const [name] = readdirSync(join(folder, 'crash-dumps'));
  assert.match(name!, /\.dmp$/);
  const text = readFileSync(join(folder, 'crash-dumps', name!), 'utf8');
  // The heap section shows that this is a genuine Node report; otherwise an empty file would pass
  // the check for the key as well.
  assert.match(text, /javascriptHeap/);
  assert.doesNotMatch(text, /sk-secret/);
});

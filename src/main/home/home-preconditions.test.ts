/*
 * Runs whole starts of a host in child processes, each on a home of its own, and compares the
 * documents they leave behind. The first test looks at one undisturbed start with the real
 * resources. The second kills starts at the first change of the disk, the second, and so on until
 * one survives, and expects a further start to bring each home to the same state as one that was
 * never interrupted.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, relative } from 'node:path';
import { text } from 'node:stream/consumers';
import { after, test } from 'node:test';
import { loadSettings } from '../settings/load-settings.ts';

const root = mkdtempSync(join(tmpdir(), 'qor-home-'));
after(() => rmSync(root, { recursive: true, force: true }));
const newFolder = (): string => mkdtempSync(join(root, 'folder-'));

const RESOURCES = join(import.meta.dirname, '../../../resources');
// Dozens of starts: without it, most of their time would go into reading the same sources again.
const NODE_COMPILE_CACHE = newFolder();

interface StartOptions {
  killedAt?: number;
  resources?: string;
}

/**
 * With `killedAt` left at 0 the start runs to its end; otherwise it names the change of the disk
 * at which the child is killed.
 */
async function start(home: string, { killedAt = 0, resources = RESOURCES }: StartOptions = {}) {
  const fixture = join(import.meta.dirname, 'killed-start.fixture.ts');
  const host = spawn(process.execPath, [fixture, String(killedAt), resources], {
    env: { ...process.env, QOR_HOME: home, NODE_COMPILE_CACHE },
    stdio: ['ignore', 'pipe', 'ignore'],
  });
  // Output and exit are awaited together: if the output were read to its end first, the exit could
  // happen before anybody listened for it and the wait would not end.
  const [answer, [code, signal]] = await Promise.all([text(host.stdout), once(host, 'exit')]);
  // A kill is an expected end, any other failure is not. Without this check a crashed start would
  // look like one that survived, and would end the search early.
  assert.ok(signal === 'SIGKILL' || code === 0, `ended with ${code}`);
  return { wasKilled: signal === 'SIGKILL', answer };
}

// Hidden files are the notes and leftovers of writers; the marker and the records of the configuration count.
function documents(home: string): ReadonlyMap<string, string> {
  const files = readdirSync(home, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => relative(home, join(entry.parentPath, entry.name)))
    .filter((name) => !name.startsWith('host-runtime') && !/\.tmp$|\.migration-/.test(name));
  // Names are relative to the home, so the maps of two homes in different folders can be compared.
  return new Map(files.toSorted().map((name) => [name, readFileSync(join(home, name), 'utf8')]));
}

test('a fresh home is closed to others, seeded, and starts its settings without any migration', async () => {
  const home = newFolder();
  const { answer } = await start(home);
  assert.deepEqual(JSON.parse(answer), {
    trust: { pending: false, state: 'fresh' },
    diagnostics: [],
    upgradeMarkers: [],
  });
  assert.equal(statSync(home).mode & 0o777, 0o700);
  assert.ok(documents(home).has('AGENTS.md'));
  const { settings, writeBack } = loadSettings(join(home, 'config', 'settings.json'), { systemLocale: 'ko-KR' });
  assert.equal(settings.appearance.language, 'ko');
  // False shows that the settings loaded as they stand and have nothing to be written back.
  assert.equal(writeBack, false);
  assert.deepEqual(
    readdirSync(home).filter((name) => name.includes('.post-migration-')),
    [],
  );
});

test('a start that is killed at any change of the disk leaves no half document, and the next one finishes it', async () => {
  const resources = newFolder();
  mkdirSync(join(resources, 'home/skills'), { recursive: true });
  // A few tiny documents stand in for the real resources, which keeps the number of changes, and
  // so of starts, small.
  for (const name of ['AGENTS.md', 'AGENTS.md.replaceable-sha256', 'skills/water-plants.md']) {
    writeFileSync(join(resources, 'home', name), `This is ${name}.\n`);
  }
  const whole = newFolder();
  const fresh = await start(whole, { resources });
  const expected = documents(whole);

  let next = 1;
  let hasEnded = false;
  const killOneAfterTheOther = async (): Promise<void> => {
    while (!hasEnded) {
      // The number is taken and raised without an `await` in between, so the four loops never
      // share one: they begin with 1, 2, 3 and 4.
      const killedAt = next++;
      const home = newFolder();
      const { wasKilled } = await start(home, { killedAt, resources });
      // A start that survives has fewer changes than its number. Smaller numbers were handed out
      // before it, and their loops still finish the round they are in.
      if (!wasKilled) hasEnded = true;
      for (const [name, content] of documents(home)) {
        // Right after a kill a JSON file may differ from its final content but must parse. Any
        // other document must be complete already; one that the undisturbed home lacks fails as
        // well, since `expected` has nothing for it.
        if (name.endsWith('.json')) JSON.parse(content);
        else assert.equal(content, expected.get(name), `${name} after a kill at change ${killedAt}`);
      }
      const repeated = await start(home, { resources });
      // The second start must even answer like a first one, so an interrupted start leaves no
      // trace in what is reported.
      assert.deepEqual(repeated.answer, fresh.answer, `the start after a kill at change ${killedAt}`);
      assert.deepEqual(documents(home), expected, `the home after a kill at change ${killedAt}`);
    }
  };
  await Promise.all(Array.from({ length: 4 }, killOneAfterTheOther));
  // If no start were ever killed, each loop would stop after its first number and `next` would be
  // 5, with all the checks above passed for nothing.
  assert.ok(next > 15, 'the changes of the disk were counted');
});

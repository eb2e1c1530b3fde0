/*
 * Gives each test a throwaway home and runs the host in it as a child process. The home's
 * environment carries the paths of home, key and user data to the child, and a test may still
 * change it until the start. A started process gathers its output from the beginning, so a test
 * can wait for a text, send a signal, and then compare everything that was written.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import type { TestContext } from 'node:test';
import type { ModelServer } from '../../../test/model-server/model-server.ts';
import { configTrust } from '../home/trust/config-trust-boot.ts';
import { commitPosixConfigurationDirectory } from '../home/configuration/configuration-commit.ts';

// Runs the host as a user does: a process of its own, with its own home and key.

export interface TestHome {
  home: string;
  workspace: string;
  environment: NodeJS.ProcessEnv;
  /** With other settings that the user has made. */
  setModel(server: ModelServer, others?: object): void;
}

export function headlessHome(t: TestContext): TestHome {
  // The system's temporary folder can be a symbolic link, as on macOS; resolving it first keeps
  // these paths equal to those that a process reports for itself.
  const root = realpathSync(mkdtempSync(join(tmpdir(), 'qor-headless-')));
  t.after(() => rmSync(root, { recursive: true, force: true }));
  const home = join(root, 'home');
  const workspace = join(home, 'workspace');
  mkdirSync(workspace, { recursive: true, mode: 0o700 });
  // The key lies beside the home, not in it, so the home holds nothing but the workspace at first.
  writeFileSync(join(root, 'key'), Buffer.alloc(32, 5), { mode: 0o600 });
  return {
    home,
    workspace,
    environment: {
      ...process.env,
      HOME: root, // the developer's own hooks and shell files stay out of it
      QOR_HOME: home,
      QOR_SECRET_KEY_FILE: join(root, 'key'),
      QOR_USER_DATA_DIR: join(root, 'user-data'),
    },
    setModel(server, others = {}) {
      const ollama = { model: 'test-model', baseUrl: server.baseUrl('openai-chat') };
      // The other settings are spread last and only at the top level: an llm among them replaces
      // the whole block, model server included.
      const settings = { llm: { provider: 'ollama', vendors: { ollama } }, ...others };
      const manifest = configTrust.initialManifest({ hadLegacyConfiguration: false, hasCommittedSibling: false });
      const files = new Map([['settings.json', JSON.stringify(settings)]] as const);
      // This fails if the folder exists already, so a home can be given its model only once, and
      // before a host has made the folder.
      mkdirSync(join(home, 'config'), { mode: 0o700 });
      commitPosixConfigurationDirectory(home, files, manifest);
    },
  };
}

export interface HeadlessProcess {
  child: ChildProcess;
  /** Resolves when the text has appeared on standard output. */
  says(text: string): Promise<void>;
  /**
   * The code is null when a signal killed the process outright instead of letting it exit.
   */
  ended: Promise<{ code: number | null; stdout: string; stderr: string }>;
}

const entry = join(import.meta.dirname, '../../headless/main.ts');

export function startHeadless(
  { workspace, environment }: TestHome,
  args: readonly string[],
  { input, script = entry }: { input?: string; script?: string } = {},
): HeadlessProcess {
  const child = spawn(process.execPath, ['--disable-warning=ExperimentalWarning', script, ...args], {
    cwd: workspace,
    env: environment,
    stdio: ['pipe', 'pipe', 'pipe'],
  });
  // Without an input the pipe stays open, so a host that reads standard input would go on waiting.
  if (input !== undefined) child.stdin.end(input);
  let seen = '';
  child.stdout.on('data', (chunk) => (seen += String(chunk)));
  // Reading starts at once, not at the end, so a talkative host does not block on a full pipe.
  const stderr = text(child.stderr);
  return {
    child,
    // Text that came before the call counts too, since the search runs over all output so far. An
    // exit with a code but without the text throws with both outputs, which tells more than a test
    // that hangs.
    async says(wanted) {
      const ends = once(child, 'close');
      while (!seen.includes(wanted)) {
        await Promise.race([once(child.stdout, 'data'), ends]);
        if (child.exitCode !== null && !seen.includes(wanted)) {
          throw new Error(`The host ended without "${wanted}": ${seen}${await stderr}`);
        }
      }
    },
    ended: once(child, 'close').then(async ([code]) => ({
      code: code as number | null,
      stdout: seen,
      stderr: withoutLog(await stderr),
    })),
  };
}

/** What the services log beside the host's own messages. */
const withoutLog = (output: string): string =>
  output
    .split('\n')
    .filter((line) => !/^\d\d:\d\d:\d\d /.test(line))
    .join('\n');

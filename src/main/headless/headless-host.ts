import { existsSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { CodedError } from '../../shared/coded-error.ts';
import type { CompositionModule } from '../composition/module.ts';
import { type HeadlessExecRequest, parseHeadlessExecArgs } from './exec-arguments.ts';
import { EXIT_DONE, EXIT_REFUSED } from './exit-codes.ts';
import { USER_DATA_DIR } from './user-data-dir.ts';

// Qor without windows: it runs one turn, stores one secret, or serves others until it is told to stop. A command line that
// cannot be followed ends here, before anything is started.

const RUNTIME_CHECK = '--runtime-check';
const SERVE = '--serve';

export interface HeadlessHostOptions {
  args?: readonly string[];
  /** In place of the whole application. */
  modules?: readonly CompositionModule[];
}

export interface HeadlessApplication {
  /** The folder that the application lies in. */
  folder: string;
  resourcePath: string;
  isPackaged: boolean;
}

export async function runHeadlessHost(options: HeadlessHostOptions = {}): Promise<number> {
  const { args = process.argv.slice(2), modules } = options;
  if (args.includes(RUNTIME_CHECK)) {
    if (args.length > 1) return misused(`${RUNTIME_CHECK} must be used alone`);
    const { runtimeCheck } = await import('./runtime-check.ts');
    process.stdout.write(`${JSON.stringify(await runtimeCheck(findApplication()))}\n`);
    return EXIT_DONE;
  }
  const request = parseHeadlessExecArgs(args, launchFolder());
  const isServing = args.includes(SERVE);
  const message = misuse(args, isServing, request);
  if (message !== undefined) return misused(message);

  const { HeadlessRun } = await import('./headless-run.ts');
  const exec = request as HeadlessExecRequest | null;
  return new HeadlessRun({ args, exec, application: findApplication(), modules }).run();
}

function misuse(
  args: readonly string[],
  isServing: boolean,
  request: ReturnType<typeof parseHeadlessExecArgs>,
): string | undefined {
  if (request && 'error' in request) return request.error;
  const others = args.filter((argument) => argument !== SERVE && !argument.startsWith(USER_DATA_DIR));
  const isClear = isServing ? others.length === 0 : request !== null;
  return isClear ? undefined : 'Use --exec, --set-secret, or --serve';
}

function misused(message: string): number {
  process.stderr.write(`${message}\n`);
  return EXIT_REFUSED;
}

/** A folder that was removed under the process has no name any more. */
function launchFolder(): string | undefined {
  try {
    return process.cwd();
  } catch {
    return undefined;
  }
}

/** The same code runs from its sources, from a build among them, and installed, which comes without them. */
function findApplication(): HeadlessApplication {
  let folder = import.meta.dirname;
  while (!existsSync(join(folder, 'resources'))) {
    if (folder === dirname(folder)) throw new CodedError('application-folder-not-found');
    folder = dirname(folder);
  }
  return {
    folder,
    resourcePath: process.env.QOR_RESOURCES_DIR ?? join(folder, 'resources'),
    isPackaged: !existsSync(join(folder, 'src', 'main', 'main.ts')),
  };
}

/*
 * Turns command line arguments into a request to run a turn, store a secret, or both. Each
 * argument is first read into one mutable `Options` object, then the combination is checked, and
 * only then is the request built, so the order of different options does not matter. Every step
 * reports misuse by throwing, and the entry point turns that into an error value. Arguments that
 * belong to neither job are passed over, and null means that none asked for one.
 */
import { realpathSync, statSync } from 'node:fs';
import { isAbsolute, posix, resolve, win32 } from 'node:path';

// The options that run one turn, or store one secret, from the command line.

export type ApproveMode = 'default' | 'allow';
export type ExecOutput = 'stream-json' | 'json';

export interface ExecTurn {
  /** Null: it is read from standard input. */
  prompt: string | null;
  /**
   * A real folder when `--exec-cwd` named a local one; otherwise not looked up on disk.
   */
  cwd: string;
  approveMode: ApproveMode;
  output: ExecOutput;
  maxRounds?: number;
  keepAlive?: true;
}

/**
 * At least one of `secret` and `turn` is set; the attestation and the broker come only with a
 * turn.
 */
export interface HeadlessExecRequest {
  secret: { key: string } | null;
  turn: ExecTurn | null;
  operatorAttestationPath?: string;
  workloadBroker?: { socketPath: string; capabilityPath: string };
}

const EXEC = '--exec';
const ATTESTATION = '--exec-operator-attestation';
const BROKER = '--exec-workload-broker';
const CAPABILITY = '--exec-workload-capability';
const SECRET = '--set-secret';
/**
 * The options that by themselves show that this parser is meant. The plain `--exec-…` settings are
 * absent, as they do nothing alone.
 */
const FAMILY = [EXEC, ATTESTATION, BROKER, CAPABILITY, SECRET];

/**
 * Typed as plain strings so that any text can be looked up, while `satisfies` still refuses a
 * choice that the type does not know.
 */
const APPROVE_MODES: readonly string[] = ['default', 'allow'] satisfies ApproveMode[];
const OUTPUTS: readonly string[] = ['stream-json', 'json'] satisfies ExecOutput[];

export const hasHeadlessExecFlags = (args: readonly string[]): boolean =>
  args.some((argument) => FAMILY.includes(nameOf(argument)));

/**
 * Cuts at the first equals sign: `--exec=a=b` gives `--exec`.
 */
const nameOf = (argument: string): string => argument.split('=', 1)[0]!;

interface Options {
  /**
   * Three states: undefined without `--exec`, null for standard input, text for an inline prompt.
   */
  prompt?: string | null;
  cwd?: string;
  approveMode: ApproveMode;
  output: ExecOutput;
  maxRounds?: number;
  keepAlive: boolean;
  attestation?: string;
  broker?: string;
  capability?: string;
  secret?: string;
}

/** A misuse of the command line; only its message leaves the parser. */
class Misuse extends Error {}

/**
 * Throws, so nothing after a call runs; the type `never` lets it stand where a value is expected.
 */
const refuse = (message: string): never => {
  throw new Misuse(message);
};

/** Nothing when neither a turn nor a secret is asked for. */
export function parseHeadlessExecArgs(
  args: readonly string[],
  launchFolder: string | undefined,
  platform: NodeJS.Platform = process.platform,
): HeadlessExecRequest | { error: string } | null {
  try {
    const options: Options = { approveMode: 'default', output: 'stream-json', keepAlive: false };
    // Stops at the first bad argument, so with several mistakes the leftmost is reported, and a
    // mistake in the combination only when each argument is valid.
    for (const argument of args) readArgument(argument, options, platform);
    assertTogether(options);
    return requestFrom(options, launchFolder);
  } catch (error) {
    // Anything else is a defect and not a wrong command, so it goes on to the caller.
    if (error instanceof Misuse) return { error: error.message };
    throw error;
  }
}

function readArgument(argument: string, options: Options, platform: NodeJS.Platform): void {
  const name = nameOf(argument);
  // Undefined for `--exec`, but empty for `--exec=`; the checks below answer the two differently.
  const value = argument === name ? undefined : argument.slice(name.length + 1);
  // Comes before the value is looked at, so that nobody is asked to correct a path that could not
  // be used anyway.
  if (platform === 'win32' && (name === BROKER || name === CAPABILITY)) {
    refuse(`${name} selects the workload broker, which is the Linux route and is not supported on native Windows`);
  }
  switch (name) {
    case EXEC:
      if (value === '') refuse('--exec was given an empty prompt');
      // A lone `-` means standard input, as a bare `--exec` does.
      options.prompt = value === undefined || value === '-' ? null : value;
      return;
    case SECRET:
      if (value === undefined) refuse('--set-secret needs a key, as --set-secret=<key>');
      if (value === '') refuse('--set-secret was given an empty key');
      options.secret = value;
      return;
    case ATTESTATION:
      options.attestation = pathOf({ name, value, before: options.attestation, kind: 'an absolute path' }, platform);
      return;
    case BROKER:
      options.broker = pathOf({ name, value, before: options.broker, kind: 'an absolute Unix socket path' }, platform);
      return;
    case CAPABILITY:
      options.capability = pathOf({ name, value, before: options.capability, kind: 'an absolute file path' }, platform);
      return;
  }
  // Compares the whole argument: `--exec-keep-alive=1` falls through to the unknown flags, as does
  // a setting without its value. What lacks the prefix is ignored, since it may be meant for
  // others.
  if (argument === '--exec-keep-alive') options.keepAlive = true;
  else if (name === '--exec-cwd' && value !== undefined) options.cwd = value;
  else if (name === '--exec-approve' && value !== undefined) options.approveMode = oneOf(name, value, APPROVE_MODES);
  else if (name === '--exec-output' && value !== undefined) options.output = oneOf(name, value, OUTPUTS);
  else if (name === '--exec-max-rounds' && value !== undefined) options.maxRounds = roundsOf(value);
  else if (argument.startsWith('--exec-')) refuse(`unknown flag ${argument}`);
}

function oneOf<T extends string>(name: string, value: string, choices: readonly string[]): T {
  if (choices.includes(value)) return value as T;
  return refuse(`${name} must be ${choices.map((choice) => `"${choice}"`).join(' or ')}, got "${value}"`);
}

function roundsOf(value: string): number {
  // Digits only, because `Number` would also take `1e3` or an empty text. What does not fit
  // becomes 0 and fails the next check; `007` is 7.
  const rounds = /^\d+$/.test(value) ? Number(value) : 0;
  // Beyond 2^53 - 1 a number would be rounded silently.
  if (rounds >= 1 && Number.isSafeInteger(rounds)) return rounds;
  return refuse(`--exec-max-rounds must be a whole number of at least 1, got "${value}"`);
}

interface PathOption {
  name: string;
  value: string | undefined;
  /**
   * What an earlier argument set, to notice a repetition.
   */
  before: string | undefined;
  kind: string;
}

/**
 * Unlike the other options, where the last one counts, a second path is refused even when it
 * equals the first.
 */
function pathOf({ name, value, before, kind }: PathOption, platform: NodeJS.Platform): string {
  // The `return` is needed for the types: without it `value` could still be undefined below.
  if (value === undefined) return refuse(`${name} needs ${kind}, as ${name}=<path>`);
  if (value === '') refuse(`${name} was given an empty path`);
  // Goes by the platform that was passed in, not by the machine: `C:\a` is absolute for win32
  // only.
  if (!(platform === 'win32' ? win32 : posix).isAbsolute(value)) refuse(`${name} must be an absolute path`);
  if (before !== undefined) refuse(`${name} may be specified only once`);
  return value;
}

/**
 * Depends on all arguments having been read, since a partner may come later on the command line.
 */
function assertTogether({ prompt, output, keepAlive, attestation, broker, capability, secret }: Options): void {
  const hasTurn = prompt !== undefined;
  const hasBroker = broker !== undefined;
  if (keepAlive && (!hasTurn || output !== 'stream-json')) {
    refuse('--exec-keep-alive requires --exec with --exec-output=stream-json');
  }
  if (attestation !== undefined) {
    if (!hasTurn) refuse('--exec-operator-attestation requires --exec');
    if (secret !== undefined) refuse('--exec-operator-attestation cannot be combined with --set-secret');
  }
  // Differs exactly when one of the two is there without the other.
  if (hasBroker !== (capability !== undefined)) {
    refuse('--exec-workload-broker and --exec-workload-capability must be specified together');
  }
  // Past this point both are there, which the assertion on `capability` in `requestFrom` relies
  // on.
  if (!hasBroker) return;
  if (!hasTurn) refuse('workload broker flags require --exec');
  if (secret !== undefined) refuse('workload broker flags cannot be combined with --set-secret');
  if (attestation !== undefined) refuse('workload broker flags cannot be combined with --exec-operator-attestation');
}

function requestFrom(options: Options, launchFolder: string | undefined): HeadlessExecRequest | null {
  const { prompt, attestation, broker, capability, secret } = options;
  // Settings alone, such as `--exec-output=json`, ask for nothing; a wrong value among them was
  // refused earlier.
  if (prompt === undefined && secret === undefined) return null;
  // Both would read the same standard input. With `--exec=x --set-secret=k` the secret has it
  // alone.
  if (prompt === null && secret !== undefined) refuse('--set-secret consumes stdin, so --exec needs an inline prompt');
  // A given folder is checked even when only a secret is stored; the launch folder is taken as it
  // is.
  const cwd = options.cwd === undefined ? launchFolder : folderOf(options.cwd, launchFolder, broker === undefined);
  return {
    secret: secret === undefined ? null : { key: secret },
    turn: prompt === undefined ? null : turnFrom(options, prompt, cwd),
    ...(attestation !== undefined && { operatorAttestationPath: attestation }),
    ...(broker !== undefined && { workloadBroker: { socketPath: broker, capabilityPath: capability! } }),
  };
}

/**
 * Only a turn needs a folder, so a secret can be stored when the launch folder is unknown.
 * Optional fields are left out, not set to undefined.
 */
function turnFrom(options: Options, prompt: string | null, cwd: string | undefined): ExecTurn {
  const { approveMode, output, maxRounds, keepAlive } = options;
  return {
    prompt,
    cwd: cwd ?? refuse('the launch directory was not captured for this run'),
    approveMode,
    output,
    ...(maxRounds !== undefined && { maxRounds }),
    ...(keepAlive && { keepAlive }),
  };
}

/** The folder of a brokered workload need not exist on this side. */
function folderOf(value: string, launchFolder: string | undefined, isLocal: boolean): string {
  // `resolve` would otherwise quietly take the launch folder.
  if (value === '') refuse('--exec-cwd was given an empty path');
  if (!isAbsolute(value) && launchFolder === undefined) refuse('the launch directory was not captured for this run');
  // The fallback is reached only with an absolute path: `project` below `/work` gives
  // `/work/project`.
  const folder = resolve(launchFolder ?? '/', value);
  if (!isLocal) return folder;
  try {
    // Projects are known by their real folders.
    if (statSync(folder).isDirectory()) return realpathSync(folder);
  } catch {
    // Also covers a folder that disappears between the two calls.
    return refuse(`--exec-cwd names a folder that cannot be opened: ${folder}`);
  }
  // Outside the `try`, whose `catch` would take this refusal for a folder that cannot be opened.
  return refuse(`--exec-cwd does not name a folder: ${folder}`);
}

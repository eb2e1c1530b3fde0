/*
 * Decides at startup which hook files may be used. The folder's scripts and its configuration are
 * compared with the lockfile, and whatever is new or changed is put to a prompt. Accepted files
 * join the trusted ones, the others are moved to the disabled folder, and the lockfile is
 * rewritten if it no longer fits. Without a usable answer a file is not trusted.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { errorMessageOf } from '../../../shared/error-message.ts';
import { createLogger } from '../../logging/logger.ts';
import {
  defaultDisabledDir,
  defaultHooksDir,
  type DiscoveredHook,
  disableHook,
  discoverHooks,
  ensureHooksDirectory,
  type HookFile,
} from './hook-folder.ts';
import {
  buildAcceptedAtMap,
  defaultLockfilePath,
  diffAgainstLockfile,
  type HookLockfile,
  type HookTrustDiffEntry,
  persistLockfile,
  readLockfile,
} from './hook-lockfile.ts';
import { type HookConfigFile, hookConfigTrustHash, HOOKS_CONFIG_NAME } from './hooks-config-file.ts';
import type { HookConfigEntry } from './hooks-config.ts';

// Scripts run with the user's rights, so only those run whose exact content the user accepted.

const log = createLogger('hook-trust');

export interface HookFolderOptions {
  readonly hooksDir?: string | undefined;
  readonly lockfilePath?: string | undefined;
  readonly disabledDir?: string | undefined;
}

/**
 * Later defaults build on `hooksDir`, so the order of these properties matters: giving just
 * `hooksDir` moves the lockfile and the disabled folder along with it.
 */
export const hookFolders = ({
  hooksDir = defaultHooksDir(),
  lockfilePath = defaultLockfilePath(hooksDir),
  disabledDir = defaultDisabledDir(hooksDir),
}: HookFolderOptions = {}) => ({ hooksDir, lockfilePath, disabledDir });

export interface ActiveHooks {
  readonly scripts: readonly DiscoveredHook[];
  readonly config: HookConfigFile;
  readonly lockfile: HookLockfile | undefined;
  /** Of the scripts and the configuration. */
  readonly diff: readonly HookTrustDiffEntry[];
}

export function readActiveHooks(options: HookFolderOptions): ActiveHooks {
  const { hooksDir, lockfilePath } = hookFolders(options);
  const scripts = discoverHooks(hooksDir);
  const path = join(hooksDir, HOOKS_CONFIG_NAME);
  const config = hookConfigTrustHash(path);
  const files: HookFile[] = [...scripts];
  // A null hash means that the document is absent or unreadable; it then takes no part in the
  // diff, and one in the lockfile is no longer matched by a file.
  if (config.trustHash !== null) {
    // The type is fixed because `HookFile` asks for one; the document itself may declare handlers
    // for other events.
    files.push({ path, fileName: HOOKS_CONFIG_NAME, hookType: 'pre', sha256: config.trustHash });
  }
  const lockfile = readLockfile(lockfilePath);
  return { scripts, config, lockfile, diff: diffAgainstLockfile(files, lockfile) };
}

/**
 * New, changed and removed entries are all left out, so an edited script loses its trust until it
 * is accepted again.
 */
export const trustedOf = ({ diff }: Pick<ActiveHooks, 'diff'>): HookFile[] =>
  diff.flatMap(({ state, hook }) => (state === 'trusted' ? [hook] : []));

/** Asks which of the new and changed files to trust. */
export type HookPromptDispatcher = (
  pending: readonly HookTrustDiffEntry[],
) => Promise<readonly { readonly fileName: string; readonly trust: boolean }[]>;

export interface HookTrustState {
  readonly trustedHooks: readonly HookFile[];
  /** Those that this start has set aside, by where they lie now. */
  readonly disabledHooks: readonly HookFile[];
  readonly lockfile: HookLockfile | undefined;
  /**
   * As compared before the answers: a file accepted during this start still appears here as `new`
   * or `changed`.
   */
  readonly diff: readonly HookTrustDiffEntry[];
  readonly trustedConfigEntries: readonly HookConfigEntry[];
}

export async function loadHookTrustState({
  promptDispatcher,
  ...options
}: HookFolderOptions & { readonly promptDispatcher?: HookPromptDispatcher | undefined } = {}): Promise<HookTrustState> {
  const { hooksDir, lockfilePath, disabledDir } = hookFolders(options);
  ensureHooksDirectory(hooksDir);
  const active = readActiveHooks(options);
  const { diff } = active;
  const pending = diff.filter(({ state }) => state === 'new' || state === 'changed');
  const acceptedAt = buildAcceptedAtMap(active.lockfile);
  const trusted = trustedOf(active);
  const disabledHooks: HookFile[] = [];

  const answers = pending.length > 0 ? await askAbout(pending, promptDispatcher) : new Map<string, boolean>();
  for (const { hook } of pending) {
    // Three outcomes: `true` trusts the file, `false` is the user's refusal, and `undefined` means
    // that no answer came for it.
    const answer = answers.get(hook.fileName);
    if (answer) trusted.push(hook);
    else if (existsSync(hook.path)) {
      try {
        // The cause keeps a refusal apart from a missing answer: `false` is recorded as `user`,
        // `undefined` as `system-quarantine`.
        const path = disableHook(hook, disabledDir, answer === false ? 'user' : 'system-quarantine');
        disabledHooks.push({ ...hook, path });
      } catch (error) {
        // The file stays in the hooks folder but is not added to `trusted`, so one failed move
        // neither grants trust nor stops the loop.
        log.warn('hook-trust: disable failed for %s: %s', hook.fileName, errorMessageOf(error));
      }
    }
  }

  // Nothing pending and nothing removed leaves the lockfile untouched. On a first start with an
  // empty folder there is none, and none is created.
  const isStale = pending.length > 0 || (active.lockfile && diff.some(({ state }) => state === 'removed'));
  const lockfile = isStale ? await persistLockfile(trusted, lockfilePath, acceptedAt) : active.lockfile;
  const isConfigTrusted = trusted.some(({ fileName }) => fileName === HOOKS_CONFIG_NAME);
  // The document is trusted as a whole: unless its combined hash was accepted, none of its entries
  // are handed out.
  const trustedConfigEntries = isConfigTrusted ? active.config.entries : [];
  return { trustedHooks: trusted, disabledHooks, lockfile, diff, trustedConfigEntries };
}

async function askAbout(
  pending: readonly HookTrustDiffEntry[],
  dispatcher: HookPromptDispatcher | undefined,
): Promise<ReadonlyMap<string, boolean>> {
  if (!dispatcher) {
    const count = pending.length;
    log.info('hook-trust: no prompt dispatcher (headless) — auto-disabling %d untrusted hook(s)', count);
    // An empty map answers `undefined` for every file, so all of them are quarantined rather than
    // marked as refused by the user.
    return new Map();
  }
  try {
    // Answers are matched by file name; for a repeated name the last one counts, and a name left
    // out stays unanswered.
    return new Map((await dispatcher(pending)).map(({ fileName, trust }) => [fileName, trust]));
  } catch (error) {
    log.warn('hook-trust: prompt dispatcher failed (%s) — strict-deny applied', errorMessageOf(error));
    return new Map();
  }
}

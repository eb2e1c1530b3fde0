/*
 * Carries out the user's list, accept, disable and reject commands on hook files. The three
 * changes run inside `change`, which checks the name and turns exceptions into failed results.
 * They work from the state on disk, move or delete a file where needed, and then rewrite the
 * lockfile from the hooks that count as trusted. The order matters: a state read before a move no
 * longer describes the active folder after it.
 */
import { existsSync, renameSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { errorMessageOf } from '../../../shared/error-message.ts';
import {
  clearHookDisableCause,
  type DiscoveredHook,
  disableHook,
  disabledHookOriginalName,
  discoverHooks,
  type HookFile,
  hookTypeFromName,
  LEGACY_CAUSE_NOTICE,
  readHookDisableCause,
  writeHookDisableCause,
} from './hook-folder.ts';
import { buildAcceptedAtMap, type HookLockfile, type HookTrustDiffEntry, persistLockfile } from './hook-lockfile.ts';
import { type HookFolderOptions, hookFolders, readActiveHooks, trustedOf } from './hook-trust.ts';
import { HOOKS_CONFIG_NAME } from './hooks-config-file.ts';
import type { HookConfigEntry } from './hooks-config.ts';
import { disabledConfigs } from './matcher-guards.ts';

// What the user can do about the scripts beside the agent's calls: see them, accept one, set one aside, delete one.

export interface HookTrustCommandItem {
  readonly fileName: string;
  readonly state: HookTrustDiffEntry['state'] | 'disabled';
  /** Of a configuration. */
  readonly entries?: readonly HookConfigEntry[];
  readonly errors?: readonly string[];
}

interface Failed {
  readonly ok: false;
  readonly error: string;
}

export interface HookTrustListing {
  readonly ok: true;
  readonly verb: 'list';
  readonly active: readonly HookTrustCommandItem[];
  readonly disabled: readonly HookTrustCommandItem[];
}

/**
 * `trusted` is the lockfile as just rewritten, with every trusted hook and not just the one named
 * in the command.
 */
export type HookTrustChange = { readonly ok: true; readonly trusted: HookLockfile } & (
  | { readonly verb: 'accept'; readonly accepted: HookTrustCommandItem }
  | { readonly verb: 'disable'; readonly disabled: HookTrustCommandItem }
  | { readonly verb: 'reject'; readonly rejected: HookTrustCommandItem }
);

const failed = (error: string): Failed => ({ ok: false, error });

export async function listHookTrustState(options: HookFolderOptions = {}): Promise<HookTrustListing> {
  const { diff, config } = readActiveHooks(options);
  const { entries, errors } = config;
  // Entries in state `removed` are listed here too, although their files are gone.
  const active = diff.map(({ hook: { fileName }, state }) => ({
    fileName,
    state,
    ...(fileName === HOOKS_CONFIG_NAME && { entries, errors }),
  }));
  return { ok: true, verb: 'list', active, disabled: listDisabled(options) };
}

function listDisabled(options: HookFolderOptions): HookTrustCommandItem[] {
  const { disabledDir } = hookFolders(options);
  // A legacy cause is shown to the user as an error line, since the item has no other field for a
  // notice.
  const legacy = (path: string) => (readHookDisableCause(path) === 'legacy' ? [LEGACY_CAUSE_NOTICE] : []);
  // Cuts off the folder and one separator: with `/h/disabled` (11 characters) the slice starts at
  // 12, and `/h/disabled/hooks.json` gives `hooks.json`. It expects `disabledDir` to have no
  // trailing separator.
  const nameIn = (path: string) => path.slice(disabledDir.length + 1);
  return [
    ...discoverHooks(disabledDir, true).map(({ path, fileName }) => {
      const errors = legacy(path);
      // Scripts without a notice have no `errors` key at all, while configurations below carry an
      // array even when it is empty.
      return { fileName, state: 'disabled' as const, ...(errors.length > 0 && { errors }) };
    }),
    ...disabledConfigs(disabledDir).map(({ path, entries, errors }) => ({
      fileName: nameIn(path),
      state: 'disabled' as const,
      entries,
      errors: [...errors, ...legacy(path)],
    })),
  ];
}

export const acceptHookTrust = (name: string, options: HookFolderOptions = {}): Promise<HookTrustChange | Failed> =>
  change(name, async () => {
    const { hooksDir, disabledDir } = hookFolders(options);
    let state = readActiveHooks(options);
    // An active file wins over a disabled one of the same name; the disabled folder is searched
    // only when this finds nothing.
    let hook = activeFile(state, name);
    if (!hook) {
      const disabledPath = join(disabledDir, name);
      if (!existsSync(disabledPath)) return failed(`hook not found: ${name}`);
      // A name under which a disabled file was stored is turned back into its original; any other
      // name is kept as it is.
      const original = disabledHookOriginalName(name) ?? name;
      const target = join(hooksDir, original);
      // On POSIX a rename silently replaces an existing target, so without this test a restored
      // file would overwrite the active hook.
      if (existsSync(target)) return failed(`active hook already exists: ${original}`);
      renameSync(disabledPath, target);
      clearHookDisableCause(disabledPath);
      // The first state was read before the move and doesn't contain the file. Reading again also
      // gives the hash of the content as it lies there now, which is what gets trusted.
      state = readActiveHooks(options);
      hook = activeFile(state, original);
      if (!hook) return failed(`hook not found after restore: ${original}`);
    }
    const { fileName } = hook;
    // Accepting an already trusted hook would otherwise record it twice.
    const others = trustedOf(state).filter((other) => other.fileName !== fileName);
    const trusted = await writeTrusted([...others, hook], state, options);
    return { ok: true, verb: 'accept', accepted: { fileName, state: 'trusted' }, trusted };
  });

export const disableHookTrust = (name: string, options: HookFolderOptions = {}): Promise<HookTrustChange | Failed> =>
  change(name, async () => {
    const { disabledDir } = hookFolders(options);
    const disabledPath = join(disabledDir, name);
    const hook = activeFile(readActiveHooks(options), name);
    // An active file is moved away. One that is already set aside stays where it lies, and just
    // its cause becomes `user`, for instance after a quarantine at startup.
    if (hook) disableHook(hook, disabledDir, 'user');
    else if (existsSync(disabledPath)) writeHookDisableCause(disabledPath, 'user');
    else return failed(`hook not found: ${name}`);
    // Read after the move, so that the hook just disabled no longer counts as trusted and drops
    // out of the lockfile.
    const state = readActiveHooks(options);
    const trusted = await writeTrusted(trustedOf(state), state, options);
    return { ok: true, verb: 'disable', disabled: { fileName: name, state: 'disabled' }, trusted };
  });

export const rejectHookTrust = (name: string, options: HookFolderOptions = {}): Promise<HookTrustChange | Failed> =>
  change(name, async () => {
    const state = readActiveHooks(options);
    // Active also covers new or changed files that nobody has accepted, so these have to be
    // disabled first as well.
    if (activeFile(state, name)) return failed(`hook '${name}' is currently active — disable it first, then reject`);
    const disabledPath = join(hookFolders(options).disabledDir, name);
    if (!existsSync(disabledPath)) return failed(`hook not found: ${name}`);
    // Deleted before its cause is cleared: if the deletion throws, the file keeps its recorded
    // cause.
    rmSync(disabledPath);
    clearHookDisableCause(disabledPath);
    // The state from before the deletion still holds, because the deleted file lay in the disabled
    // folder and not among the active hooks.
    const trusted = await writeTrusted(trustedOf(state), state, options);
    return { ok: true, verb: 'reject', rejected: { fileName: name, state: 'disabled' }, trusted };
  });

/** The name becomes part of a path, so it must be one that a hook can have. */
async function change(name: string, run: () => Promise<HookTrustChange | Failed>): Promise<HookTrustChange | Failed> {
  // Separators and NUL are refused first, so `../pre.js` never reaches a `join`. The rest must be
  // recognised as an active or a disabled hook name.
  const isName = !/[/\\\0]/.test(name) && (hookTypeFromName(name) ?? disabledHookOriginalName(name));
  if (!isName) return failed(`invalid hook name: ${name}`);
  try {
    // Without `await` a rejected promise would pass this `try` and reach the caller as an
    // exception.
    return await run();
  } catch (error) {
    return failed(errorMessageOf(error));
  }
}

/**
 * A `removed` entry comes from the lockfile and has no file to act on, so it counts as not found.
 */
const activeFile = ({ diff }: ReturnType<typeof readActiveHooks>, name: string): HookFile | undefined =>
  diff.find(({ state, hook }) => state !== 'removed' && hook.fileName === name)?.hook;

/**
 * Replaces the whole list. The acceptance map comes from the lockfile read earlier, so what it
 * recorded is handed on to the new one.
 */
const writeTrusted = (
  trusted: readonly (HookFile | DiscoveredHook)[],
  { lockfile }: ReturnType<typeof readActiveHooks>,
  options: HookFolderOptions,
): Promise<HookLockfile> => persistLockfile(trusted, hookFolders(options).lockfilePath, buildAcceptedAtMap(lockfile));

/*
 * Brings scripts from the hooks folder and hooks from a config into one form, and turns such an
 * entry into the program, arguments, folder and environment of a process. Matchers are compiled
 * when the entry is made, so a broken one is carried as matcherError and does not throw. Plugin
 * hooks take the config route and get their owner and confinement from the caller.
 */
import { dirname } from 'node:path';
import { shellQuote } from '../../../shared/shell-quote.ts';
import { buildHostShellChildEnv } from '../../shell-analysis/shells/child-environment.ts';
import { shellCommandForHookPath } from '../../shell-analysis/shells/shell-paths.ts';
import { resolveShell } from '../../shell-analysis/shells/shell-resolution.ts';
import type { AcceptedFile } from './hook-command.ts';
import { type HookEventRecord, hookEnvironment } from './hook-events.ts';
import type { DiscoveredHook } from './hook-folder.ts';
import type { HookLaunch } from './hook-process.ts';
import { HOOK_TIMEOUT_MS, type HookConfigEntry } from './hooks-config.ts';
import { compileEntryMatcher, type EntryMatcher } from './matcher.ts';

export interface PluginHookOwner {
  readonly pluginId: string;
  readonly pluginVersion: string;
  readonly activationId: string;
  readonly generationId: string;
  readonly localId: string;
  readonly fingerprint: string;
}

export interface PluginHookConfinement {
  readonly kind: 'bundled';
  readonly pluginId: string;
  readonly dataDir: string;
  readonly generationRoot: string;
}

/** A hook that may run. */
export interface ScriptHookEntry
  extends Pick<HookConfigEntry, 'id' | 'event' | 'matcher' | 'command' | 'env' | 'timeoutMs'>, EntryMatcher {
  readonly source: 'script' | 'config';
  /** In which it runs, wherever the agent works: what a project holds must not change what a hook does. */
  readonly folder: string;
  /** What was accepted. It runs as long as these files are the same. */
  readonly files: readonly AcceptedFile[];
  /**
   * Where set, a lease on this generation is taken before the hook runs.
   */
  readonly owner?: PluginHookOwner;
  readonly confinement?: PluginHookConfinement;
}

/**
 * The command is the bare path, which launchOf later hands to a shell. The only accepted file is
 * the script itself, with the hash found at discovery.
 */
export function entryOfScript({ path, fileName, hookType, sha256, matcher }: DiscoveredHook): ScriptHookEntry {
  return {
    id: fileName,
    event: hookType,
    ...(matcher !== undefined && { matcher }),
    ...compileEntryMatcher(hookType, matcher, fileName),
    command: [path],
    timeoutMs: HOOK_TIMEOUT_MS,
    source: 'script',
    folder: dirname(path),
    files: [{ path, sha256 }],
  };
}

/**
 * Runs in the folder of its config file unless the caller names another, as plugin hooks do with
 * their generation root. An error already found in the matcher is passed on and not worked out
 * anew. Command and environment are copied, so later changes to the given entry do not reach this
 * one.
 */
export function entryOfConfig(entry: HookConfigEntry, folder = dirname(entry.configPath ?? '')): ScriptHookEntry {
  const { id, event, matcher, matcherError, command, env, timeoutMs, source, files = [] } = entry;
  return {
    id,
    event,
    ...(matcher !== undefined && { matcher }),
    ...compileEntryMatcher(event, matcher, `hooks.json ${id}`, matcherError),
    command: [...command],
    ...(env && { env: { ...env } }),
    timeoutMs,
    source,
    folder,
    files,
  };
}

/** As a shell would be given it. */
export const commandTextOf = ({ command }: ScriptHookEntry): string => command.map(shellQuote).join(' ');

export function launchOf(hook: ScriptHookEntry, record: HookEventRecord): HookLaunch {
  const { command, folder: cwd, source, confinement } = hook;
  // Later values win: the plugin's folders replace a PLUGIN_ROOT or PLUGIN_DATA from the hook's
  // own environment, and the values of the event replace both.
  const env = buildHostShellChildEnv({
    ...hook.env,
    ...(confinement && { PLUGIN_ROOT: confinement.generationRoot, PLUGIN_DATA: confinement.dataDir }),
    ...hookEnvironment(record, hook.matcher),
  });
  const [program = '', ...args] = command;
  // A config hook already names its program and arguments, so they are passed on as they are.
  if (source !== 'script') return { command: program, args, cwd, env };
  // A script is only a path; the resolved shell decides how that path is written and which
  // arguments go with it.
  const shell = resolveShell();
  return { command: shell.cmd, args: shell.shellArgs(shellCommandForHookPath(shell, program)), cwd, env };
}

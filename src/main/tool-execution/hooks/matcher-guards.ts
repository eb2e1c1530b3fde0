/*
 * Collects the hooks whose matcher is refused, from the hooks folder in use and from the folder of
 * disabled ones, as entries for the guards and as notices for the user. Both passes go through one
 * scan that appends to the same two arrays, so findings from the folder in use come first. A
 * disabled hook still counts unless the recorded cause is the user's own decision.
 */
import { join } from 'node:path';
import {
  discoverHooks,
  disabledHookOriginalName,
  LEGACY_CAUSE_NOTICE,
  listFiles,
  readHookDisableCause,
} from './hook-folder.ts';
import { type HookFolderOptions, hookFolders } from './hook-trust.ts';
import { type HookConfigFile, hookConfigTrustHash, HOOKS_CONFIG_NAME } from './hooks-config-file.ts';
import { hookMatcherError } from './matcher.ts';
import { entryOfConfig, entryOfScript, type ScriptHookEntry } from './script-hook-entry.ts';

export interface MatcherGuards {
  /** For the user to read. */
  readonly notices: string[];
  /** Hooks with broken matchers, also those that were set aside without the user's word. */
  readonly guards: ScriptHookEntry[];
}

/**
 * Names are compared after they are mapped back to the original, so more than one set-aside copy
 * of the config can match.
 */
export const disabledConfigs = (disabledDir: string): HookConfigFile[] =>
  listFiles(disabledDir)
    .filter((name) => disabledHookOriginalName(name) === HOOKS_CONFIG_NAME)
    .map((name) => hookConfigTrustHash(join(disabledDir, name)));

/** A guard that cannot say what it guards must not be taken for one that guards nothing. */
export function scanHookMatcherGuards(options: HookFolderOptions = {}): MatcherGuards {
  const { hooksDir, disabledDir } = hookFolders(options);
  const found: MatcherGuards = { notices: [], guards: [] };
  scan(found, discoverHooks(hooksDir), [hookConfigTrustHash(join(hooksDir, HOOKS_CONFIG_NAME))], () => []);
  // Only the cause 'user' lets a hook go; 'legacy' and whatever else is read keep it as a guard.
  const isInForce = ({ path }: { path: string }) => readHookDisableCause(path) !== 'user';
  scan(
    found,
    discoverHooks(disabledDir, true).filter(isInForce),
    disabledConfigs(disabledDir).filter(isInForce),
    (path) => (readHookDisableCause(path) === 'legacy' ? [`${path}: ${LEGACY_CAUSE_NOTICE}`] : []),
  );
  return found;
}

function scan(
  { notices, guards }: MatcherGuards,
  scripts: ReturnType<typeof discoverHooks>,
  configs: readonly HookConfigFile[],
  legacyNotice: (path: string) => string[],
): void {
  for (const hook of scripts) {
    const refused = hookMatcherError(hook.matcher);
    if (refused === undefined) continue;
    const consequence =
      hook.hookType === 'post' ? 'observation hook will not run' : 'all tool calls for this event are denied';
    notices.push(`${hook.path}: matcher ${JSON.stringify(hook.matcher)} refused: ${refused}; ${consequence}`);
    notices.push(...legacyNotice(hook.path));
    guards.push(entryOfScript(hook));
  }
  for (const { path, entries, errors, warnings } of configs) {
    notices.push(...[...errors, ...warnings].map((message) => `${path}: ${message}`));
    // Warnings alone do not bring the legacy notice, while for a script each refused matcher does.
    if (errors.length > 0) notices.push(...legacyNotice(path));
    // Sound entries of the same config are left out. The known matcherError travels with the
    // entry, so the matcher need not be compiled again.
    guards.push(
      ...entries.filter(({ matcherError }) => matcherError !== undefined).map((entry) => entryOfConfig(entry)),
    );
  }
}

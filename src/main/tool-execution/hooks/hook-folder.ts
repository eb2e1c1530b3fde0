/*
 * Finds hook scripts in a folder, reads what identifies them, and moves those that shall not run
 * into a folder of their own. Kind and matcher come from the files themselves: the start of the
 * name tells the kind, a comment near the top the matcher. A disabled script keeps its name, with
 * a suffix if that name was taken, and the reason lies in a small file beside it. Listing
 * tolerates missing folders and unreadable files, whereas a script that cannot be moved throws.
 */
import {
  closeSync,
  constants,
  existsSync,
  fstatSync,
  lstatSync,
  mkdirSync,
  openSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
} from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { errorMessageOf } from '../../../shared/error-message.ts';
import { OWNER_ONLY_FOLDER, writeUtf8FileAtomicSync } from '../../files/atomic-write.ts';
import { sha256Hex } from '../../files/digest.ts';
import { createLogger } from '../../logging/logger.ts';
import type { HookType } from '../contracts.ts';
import { hookMatcherError } from './matcher.ts';

// The scripts that the user keeps for the agent's calls, and beside them those that do not run, each with the reason.

const log = createLogger('hook-discovery');

export const defaultHooksDir = (): string => join(homedir(), '.config', 'qor', 'hooks');
/**
 * Both a folder and a dotted name, so listFiles passes over it when it lists the hooks that run.
 */
export const defaultDisabledDir = (hooksDir: string = defaultHooksDir()): string => join(hooksDir, '.disabled');

export const ensureHooksDirectory = (folder: string): void =>
  void mkdirSync(folder, { recursive: true, mode: OWNER_ONLY_FOLDER });

export interface HookFile {
  readonly path: string;
  readonly fileName: string;
  readonly hookType: HookType;
  readonly sha256: string;
}

export interface DiscoveredHook extends HookFile {
  readonly size: number;
  readonly matcher?: string;
}

/**
 * Case does not matter: 'Pre-agents.SH' is a 'pre' hook. Lowering the match is what makes the cast
 * true.
 */
export const hookTypeFromName = (name: string): HookType | undefined =>
  /^(pre|post|perm)-.*\.sh$/i.exec(name)?.[1]?.toLowerCase() as HookType | undefined;

const DISABLED_NAME = /^((?:pre|post|perm)-[\w.-]+\.sh|hooks\.json)(?:\..+)?$/i;

/** What a file was called before it was set aside under a name that was free. */
export function disabledHookOriginalName(name: string): string | undefined {
  // Files with the reason lie beside the scripts. Without this, 'pre-a.sh.disable-cause', or its
  // temporary twin, would pass for a disabled 'pre-a.sh'.
  if (/\.disable-cause(?:\.[\da-f]{12}\.tmp)?$/.test(name)) return undefined;
  return DISABLED_NAME.exec(name)?.[1];
}

const MATCHER_BYTES = 1024;

/**
 * Finds the first such comment line. Only blanks and tabs are skipped after the colon, so an empty
 * matcher gives '' and does not swallow the next line; no comment at all gives undefined.
 */
export const parseMatcher = (head: string): string | undefined =>
  /^#[ \t]*qor-hook-matcher:[ \t]*(.*)$/m.exec(head)?.[1]?.trim();

export function sha256OfFile(path: string): Pick<DiscoveredHook, 'sha256' | 'size' | 'matcher'> {
  // Read once, so hash, size and matcher describe the same bytes. The hash covers everything, but
  // a matcher beyond the first 1024 bytes is not seen.
  const content = readFileSync(path);
  const matcher = parseMatcher(content.subarray(0, MATCHER_BYTES).toString('utf8'));
  return { sha256: sha256Hex(content), size: content.length, ...(matcher !== undefined && { matcher }) };
}

export function discoverHooks(folder: string = defaultHooksDir(), disabled = false): DiscoveredHook[] {
  return listFiles(folder)
    .flatMap((fileName) => {
      // A disabled file is judged by its original name, suffix removed. The set-aside hooks.json
      // has no kind and drops out here.
      const hookType = hookTypeFromName((disabled ? disabledHookOriginalName(fileName) : fileName) ?? '');
      return hookType ? (readHook(join(folder, fileName), fileName, hookType) ?? []) : [];
    })
    .toSorted((a, b) => a.fileName.localeCompare(b.fileName));
}

export function listFiles(folder: string): string[] {
  if (!existsSync(folder)) return [];
  try {
    // Dotted names are not hooks; this keeps the lockfile out as well.
    return readdirSync(folder).filter((name) => !name.startsWith('.') && isFile(join(folder, name)));
  } catch (error) {
    log.warn('hook-discovery: failed to read dir %s: %s', folder, errorMessageOf(error));
    return [];
  }
}

/**
 * Follows links, so a link to a script counts, while a dangling one is no file and raises nothing.
 */
const isFile = (path: string) => statSync(path, { throwIfNoEntry: false })?.isFile() ?? false;

function readHook(path: string, fileName: string, hookType: HookType): DiscoveredHook | undefined {
  try {
    const hook = { path, fileName, hookType, ...sha256OfFile(path) };
    const refused = hookMatcherError(hook.matcher);
    // A bad matcher is only logged: the hook stays in the list, where it can still be shown and
    // dealt with.
    if (refused) {
      log.warn('hook-discovery: %s matcher %s is invalid (%s)', path, JSON.stringify(hook.matcher), refused);
    }
    return hook;
  } catch (error) {
    log.warn('hook-discovery: hash failed for %s: %s', path, errorMessageOf(error));
    return undefined;
  }
}

/**
 * 'legacy' stands for a reason that is missing or cannot be relied on; disableHook does not accept
 * it as a cause to record.
 */
export type DisableCause = 'user' | 'system-quarantine' | 'legacy';

export const LEGACY_CAUSE_NOTICE =
  'Disable cause is missing or invalid; treated as system-quarantined to retain matcher guards';

export const hookDisableCausePath = (path: string): string => `${path}.disable-cause`;

/** Whoever could put a link there could make a guard go silent. */
export function readHookDisableCause(path: string): DisableCause {
  const causePath = hookDisableCausePath(path);
  let file: number | undefined;
  try {
    // Looks at the link itself, not at its target, so a link is no regular file and ends here.
    const seen = lstatSync(causePath);
    if (!seen.isFile()) return 'legacy';
    // Refuses a link put there since the look above; where the platform lacks the flag, 0 changes
    // nothing.
    file = openSync(causePath, constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0));
    const opened = fstatSync(file);
    // Device and inode must match what was seen before, or the file was swapped between the look
    // and the opening.
    if (!opened.isFile() || opened.dev !== seen.dev || opened.ino !== seen.ino) return 'legacy';
    const cause = readFileSync(file, 'utf8').trim();
    return cause === 'system-quarantine' || cause === 'user' ? cause : 'legacy';
  } catch {
    return 'legacy';
  } finally {
    if (file !== undefined) closeSync(file);
  }
}

export const writeHookDisableCause = (path: string, cause: DisableCause): void =>
  void writeUtf8FileAtomicSync(hookDisableCausePath(path), `${cause}\n`);

export const clearHookDisableCause = (path: string): void => rmSync(hookDisableCausePath(path), { force: true });

/** Answers where it lies now. */
export function disableHook(hook: HookFile, disabledDir: string, cause: 'user' | 'system-quarantine'): string {
  ensureHooksDirectory(disabledDir);
  const plain = join(disabledDir, hook.fileName);
  // Colons and dots of the time become dashes, so '09:05:07.123Z' ends up as '09-05-07-123Z'.
  // disabledHookOriginalName cuts this suffix off again.
  const target = existsSync(plain) ? `${plain}.${new Date().toISOString().replace(/[:.]/g, '-')}` : plain;
  // A reason left over from an earlier file of this name would otherwise be taken for this one's.
  // If clearing fails, the hook has not moved yet.
  clearHookDisableCause(target);
  // Moved before the reason is written: if writing fails, the script is out of the way all the
  // same, and the failure is merely logged.
  renameSync(hook.path, target);
  try {
    writeHookDisableCause(target, cause);
  } catch (error) {
    try {
      clearHookDisableCause(target);
    } catch {
      // What is there now is read below.
    }
    const now = readHookDisableCause(target);
    const message = errorMessageOf(error);
    log.warn('hook-discovery: disable cause not recorded for %s (%s); resulting cause: %s', target, message, now);
  }
  return target;
}

/*
 * Carries out parsed folder and reviewer commands and reports the outcome as a result with ok true
 * or false. Folder changes go through a WorkspaceLifecycle; reviewer changes are written to the
 * permission settings and then, if the caller uses the variant with rewire, applied to the running
 * reviewer. The settings are the shared state and are read again after a change. For a rewire the
 * order matters: old settings are read, new ones written, the reviewer rewired, and the old ones
 * restored if that fails.
 */
import { errorMessageOf } from '../../../shared/error-message.ts';
import { HOME_FOLDER_REFUSED_NOTICE } from '../../../shared/permission-vocabulary.ts';
import { QorHomeConfigurationRefusedWriteError } from '../../home/home-errors.ts';
import { createLogger } from '../../logging/logger.ts';
import { getDefaultWorkspaceRoot } from '../../workspace/authorized-projects.ts';
import { checkWorkspaceRootHardDeny } from '../../workspace/root-policy.ts';
import type { WorkspaceRoots } from '../../workspace/workspace-roots.ts';
import type { PermissionDirCommand, PermissionReviewerCommand } from './permission-slash-parser.ts';
import {
  normalizeStoredDirectories,
  normalizeStoredDirectory,
  type PermissionSettingsFault,
  readPermissionSettings,
} from '../settings/permission-settings.ts';
import {
  REVIEWER_FALLBACKS,
  REVIEWER_MODES,
  type ReviewerSettings,
  updatePermissionSettings,
} from '../settings/reviewer-settings.ts';

// What the commands about folders and about the automatic reviewer do, in the chat and in the settings alike.

export interface CommandFailure {
  readonly ok: false;
  readonly error: string;
}

/** Opens and closes folders with all that belongs to them. Both answer which are open then. */
export interface WorkspaceLifecycle {
  allowDirectory(path: string, source: 'permission-slash'): Promise<readonly string[]>;
  /** Nothing when the folder was not open. */
  denyDirectory(path: string, source: 'permission-slash'): Promise<readonly string[] | undefined>;
}

/**
 * The change to the roots is awaited before the settings are read, because reading earlier could
 * return the list from before the change.
 */
export const workspaceLifecycleOf = (roots: Pick<WorkspaceRoots, 'add' | 'remove'>): WorkspaceLifecycle => ({
  async allowDirectory(path) {
    await roots.add(path);
    return openedFolders();
  },
  // A falsy answer from remove becomes undefined, which the dispatcher reports as a failure.
  // Closing a folder that was not open is therefore not a success.
  denyDirectory: async (path, source) => ((await roots.remove(path, source)) ? openedFolders() : undefined),
});

const openedFolders = () => readPermissionSettings().permissions.additionalDirectories;

export type DirCommandResult =
  | {
      readonly ok: true;
      readonly verb: 'list';
      readonly defaults: readonly string[];
      /**
       * As stored. The effective list holds the normalised form of these, with the default root in
       * front.
       */
      readonly userAdditions: readonly string[];
      readonly effective: readonly string[];
    }
  | {
      readonly ok: true;
      readonly verb: 'allow';
      /**
       * The whole stored list after the change, or empty when the folder is for the session alone.
       */
      readonly persisted: readonly string[];
      readonly sessionOnly: boolean;
      readonly warnings: readonly string[];
      /** For the caller to open in its conversation. */
      readonly sessionDirectory?: string;
    }
  | { readonly ok: true; readonly verb: 'deny'; readonly persisted: readonly string[] }
  | (CommandFailure & { readonly warnings?: readonly string[]; readonly requiresAcknowledgement?: true });

const log = createLogger('permission');
const fail = (error: string): CommandFailure => ({ ok: false, error });

export async function dispatchPermissionDirCommand(
  { verb, path, session, acknowledgeWarnings }: PermissionDirCommand,
  lifecycle: WorkspaceLifecycle | undefined,
): Promise<DirCommandResult> {
  if (verb === 'list') {
    const userAdditions = openedFolders();
    const defaults = [getDefaultWorkspaceRoot()];
    return {
      ok: true,
      verb,
      defaults,
      userAdditions,
      effective: [...defaults, ...normalizeStoredDirectories(userAdditions)],
    };
  }
  // Paths that cannot be normalised stop here, before a policy check or a change.
  const folder = normalizeStoredDirectory(path);
  if (folder === undefined) return fail('invalid-path');
  // Closing skips the root policy below, so a folder that the policy refuses can still be closed.
  if (verb === 'deny') {
    const persisted = await changeFolders(() => lifecycle?.denyDirectory(folder, 'permission-slash'));
    // An empty array is truthy in JavaScript, so closing the last open folder counts as a success.
    // Only undefined leads to the failure.
    return persisted ? { ok: true, verb, persisted } : fail('workspace lifecycle update failed');
  }
  // Comes before the warnings, so an acknowledgement cannot override a hard refusal.
  const checked = checkWorkspaceRootHardDeny(folder);
  if (!checked.ok) return fail(checked.reason);
  const { canonicalPath, adjacencyWarnings: warnings } = checked;
  // One warning without the flag ends here with nothing changed. With the flag the command goes
  // on, and the warnings travel along in the successful result.
  if (warnings.length > 0 && !acknowledgeWarnings) {
    const error = 'directory has adjacency warnings; explicit acknowledgement required';
    return { ...fail(error), warnings, requiresAcknowledgement: true };
  }
  // Nothing is stored for a session folder. The caller has to open sessionDirectory itself.
  if (session) return { ok: true, verb, persisted: [], sessionOnly: true, warnings, sessionDirectory: canonicalPath };
  const persisted = await changeFolders(() => lifecycle?.allowDirectory(canonicalPath, 'permission-slash'));
  return persisted
    ? { ok: true, verb, persisted, sessionOnly: false, warnings }
    : fail('workspace lifecycle update failed');
}

async function changeFolders(
  change: () => Promise<readonly string[] | undefined> | undefined,
): Promise<readonly string[] | undefined> {
  try {
    // The await must stay inside the try: a promise returned without it would reject past the
    // catch. A missing lifecycle, a folder that was not open and a logged error all end as
    // undefined.
    return await change();
  } catch (error) {
    log.warn({ err: error }, 'the open folders were not changed');
    return undefined;
  }
}

export type ReviewerCommandResult =
  | {
      readonly ok: true;
      readonly verb: PermissionReviewerCommand['verb'];
      readonly settings: ReviewerSettings;
      readonly fault?: PermissionSettingsFault;
      /** It holds until the application ends. */
      readonly notice?: typeof HOME_FOLDER_REFUSED_NOTICE;
    }
  | CommandFailure;

export async function dispatchPermissionReviewerCommand({
  verb,
  value,
}: PermissionReviewerCommand): Promise<ReviewerCommandResult> {
  if (verb === 'show') {
    const { permissions, fault } = readPermissionSettings();
    return { ok: true, verb, settings: permissions.reviewer, ...(fault && { fault }) };
  }
  // The verb decides which words are valid. The check must precede the write, since the parser
  // lets any word through as the value.
  const allowed: readonly string[] = verb === 'mode' ? REVIEWER_MODES : REVIEWER_FALLBACKS;
  if (!allowed.includes(value)) return fail(`invalid ${verb} '${value}' — expected ${allowed.join('|')}`);
  const patch = (verb === 'mode' ? { mode: value } : { fallbackOnError: value }) as Partial<ReviewerSettings>;
  try {
    await updatePermissionSettings({ reviewer: patch });
    return { ok: true, verb, settings: readPermissionSettings().permissions.reviewer };
  } catch (error) {
    // Other write errors are plain failures. When the home configuration refuses the write, the
    // change still counts, but only in memory: the patch is laid over the settings read from the
    // store, and the notice tells the caller that nothing was saved.
    if (!(error instanceof QorHomeConfigurationRefusedWriteError)) return fail(errorMessageOf(error));
    const settings = { ...readPermissionSettings().permissions.reviewer, ...patch };
    return { ok: true, verb, settings, notice: HOME_FOLDER_REFUSED_NOTICE };
  }
}

/** A reviewer that can't be built with the new settings keeps the old ones. */
export async function dispatchPermissionReviewerCommandWithRewire(
  command: PermissionReviewerCommand,
  rewire: (settings: ReviewerSettings) => Promise<void>,
): Promise<ReviewerCommandResult> {
  // Must be read before the change, because it is the copy from which a failed rewire is undone.
  const before = await dispatchPermissionReviewerCommand({ verb: 'show', value: '' });
  if (command.verb === 'show') return before;
  const changed = await dispatchPermissionReviewerCommand(command);
  if (!changed.ok) return changed;
  try {
    await rewire(changed.settings);
    return changed;
  } catch (error) {
    // Settings that were read with a fault are not written back, and the reviewer is not rewired
    // to them.
    if (before.ok && !before.fault) {
      // With a notice nothing was stored, so there is no write to undo and only the rewire
      // remains. The rewire waits for the write, and a failure in either is logged, so the caller
      // still receives the first error.
      const undo = changed.notice ? undefined : updatePermissionSettings({ reviewer: before.settings });
      await Promise.resolve(undo)
        .then(() => rewire(before.settings))
        .catch((again: unknown) => log.warn({ err: again }, 'the reviewer could not go back to its settings'));
    }
    // Reported as a failure even when going back worked, because the requested change does not
    // hold.
    return fail(`reviewer-rewire-failed: ${errorMessageOf(error)}`);
  }
}

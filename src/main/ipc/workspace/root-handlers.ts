/*
 * Handles the list of project folders: showing it, adding by dialog or drop, previewing a removal
 * and removing. A folder that needs a second step is held under a one-shot token, bound to the
 * window, and the pick request redeems it whether it came from a warning, a drop or an undo.
 * Nothing is added on the strength of the earlier check alone, since the one function that adds a
 * folder checks it again. Failures that are expected return as values, most with a short code.
 */
import { stat } from 'node:fs/promises';
import { CHANNELS } from '../../../contract/channels.ts';
import type { IpcFailure } from '../../../contract/ipc-result.ts';
import type { PickedRoot, WorkspaceRoot } from '../../../contract/types/workspace.ts';
import { t } from '../../../i18n/translate.ts';
import { createLogger } from '../../logging/logger.ts';
import { redactHomePathsInText } from '../../permissions/dlp/home-paths.ts';
import { SettingsUnreadableError } from '../../settings/settings-file.ts';
import { appWindowOf, mainWindow } from '../../windows/app-windows.ts';
import { checkWorkspaceRootHardDeny } from '../../workspace/root-policy.ts';
import { codeOf } from '../../workspace/root-removal.ts';
import type { WorkspaceRoots } from '../../workspace/workspace-roots.ts';
import type { Ipc } from '../handle.ts';
import type { MessageSender } from '../messages.ts';
import { OneShotTokens } from './one-shot-tokens.ts';
import { auditWorkspace, UNAUTHORIZED, type WorkspaceAudit } from './workspace-audit.ts';

export interface RootHandlerNeeds extends Pick<Ipc, 'handle'> {
  readonly workspaceRoots: WorkspaceRoots;
  readonly auditLogger?: WorkspaceAudit | undefined;
}

/**
 * What a token stands for. The page holds the token and not this record, so it cannot exchange the
 * path; the gesture goes into the log and the audit row.
 */
interface ProposedFolder {
  path: string;
  gesture: 'dialog' | 'undo' | 'drop';
}

type Refusal = IpcFailure & { warnings?: string[] };

const log = createLogger('workspace');
const { pickRoot, listRoots, previewRemoveRoot, removeRoot, dropPrepare } = CHANNELS.workspace;

const isPath = (value: unknown): value is string => typeof value === 'string' && value !== '';
const fail = (error: string, message?: string): IpcFailure => ({ ok: false, error, ...(message && { message }) });

export function registerRootHandlers({ handle, workspaceRoots, auditLogger }: RootHandlerNeeds): void {
  // One store for all three gestures, so that pickRoot can redeem a token no matter which handler
  // minted it.
  const tokens = new OneShotTokens<ProposedFolder>();

  // Copies three fields, so nothing else that the store keeps about a root reaches the window.
  // Reading the list can throw when the settings are unreadable.
  const roots = (): WorkspaceRoot[] =>
    workspaceRoots.list().map(({ projectRoot, projectName, isDefault = false }) => ({
      projectRoot,
      projectName,
      isDefault,
    }));

  /** What was proposed a while ago is looked at as if it came now. */
  const addChecked = async ({ path, gesture }: ProposedFolder): Promise<Refusal | ({ ok: true } & PickedRoot)> => {
    // Repeated although the proposal was checked before, because minutes may lie between warning
    // and consent. From here on the canonical path is used, so what is checked is also what gets
    // stored.
    const checked = checkWorkspaceRootHardDeny(path);
    const warnings = checked.adjacencyWarnings;
    if (!checked.ok) return { ...fail(checked.reason), warnings };
    const { canonicalPath: added } = checked;
    const shown = redactHomePathsInText(added);
    const failure = await folderFailure(added);
    if (failure) {
      log.warn({ path: shown, gesture }, 'workspace root stat failed; pick refused');
      return { ...fail(failure), warnings };
    }
    try {
      await workspaceRoots.add(added);
    } catch (error) {
      log.error({ err: error, path: shown, gesture }, 'workspace root persist failed; pick refused');
      const code = error instanceof SettingsUnreadableError ? error.code : 'persist-failed';
      return { ...fail(code), warnings };
    }
    // Reached after the folder was stored, so the row never reports an addition that failed.
    auditWorkspace(auditLogger, 'workspace-pick-root', { channel: pickRoot, path: added, gesture });
    return { ok: true, added, roots: roots(), warnings };
  };

  handle(listRoots, { refusal: UNAUTHORIZED }, () => {
    try {
      return { ok: true, roots: roots() };
    } catch (error) {
      return refusalOf(error);
    }
  });

  handle(pickRoot, { refusal: UNAUTHORIZED }, async (sender, options) => {
    const token: unknown = options?.ackToken;
    try {
      // An empty token counts as none and opens the dialog.
      if (typeof token === 'string' && token !== '') {
        // A token from another window gives 'ack-unknown', one that is too old 'ack-expired'.
        // Redeeming uses it up in either case, and also when the folder is refused afterwards, so
        // a new proposal is needed then.
        const redeemed = tokens.redeem(sender.contents.id, token);
        return redeemed.status === 'redeemed' ? await addChecked(redeemed.value) : fail(`ack-${redeemed.status}`);
      }
      const path = await askForFolder(sender);
      // Closing the dialog is no error: the answer is ok, with the list unchanged.
      if (path === undefined) return { ok: true, canceled: true, roots: roots() };
      const checked = checkWorkspaceRootHardDeny(path);
      const warnings = checked.adjacencyWarnings;
      if (!checked.ok) return { ...fail(checked.reason), warnings };
      const proposed: ProposedFolder = { path, gesture: 'dialog' };
      // Without warnings there is nothing to confirm, and the folder is added at once.
      if (warnings.length === 0) return await addChecked(proposed);
      // Nothing is stored yet. The window shows the warnings and sends this token back through the
      // same channel to go on.
      const ackToken = tokens.mint(sender.contents.id, proposed);
      return { ok: true, requiresAcknowledgement: true, pendingPath: path, ackToken, warnings, roots: roots() };
    } catch (error) {
      return refusalOf(error);
    }
  });

  handle(dropPrepare, { refusal: UNAUTHORIZED }, async (sender, path) => {
    if (!isPath(path)) return fail('invalid-path');
    // Without this, a page could open any folder without asking anybody.
    if (!sender.contents.givenPaths?.has(path)) return fail('path-not-authorized');
    const checked = checkWorkspaceRootHardDeny(path);
    const warnings = checked.adjacencyWarnings;
    if (!checked.ok) return { ...fail(checked.reason), warnings };
    // Looked at now so that a dropped file is turned down before any token exists for it.
    const failure = await folderFailure(path);
    if (failure) return { ...fail(failure), warnings };
    // A drop gets a token even without warnings, unlike the dialog. Preparing adds nothing; the
    // folder is added when pickRoot receives the token.
    return { ok: true, ackToken: tokens.mint(sender.contents.id, { path, gesture: 'drop' }), warnings };
  });

  handle(previewRemoveRoot, { refusal: UNAUTHORIZED }, async (_sender, path) => {
    if (!isPath(path)) return fail('invalid-path');
    // Asked first so that the default project gets its own error and not that of an unknown
    // folder.
    if (await workspaceRoots.isDefault(path)) return fail('cannot-remove-default');
    const root = await workspaceRoots.find(path);
    if (root === undefined) return fail('not-an-additional-root');
    try {
      return { ok: true, counts: await workspaceRoots.preview(root) };
    } catch (error) {
      log.warn({ err: error, path: redactHomePathsInText(path) }, 'workspace root removal preview failed');
      return fail('preview-failed');
    }
  });

  const foreign = { ...UNAUTHORIZED, message: 'sender frame not authorized' };
  handle(removeRoot, { refusal: foreign }, async (sender, path) => {
    if (!isPath(path)) return fail('invalid-path', 'path must be a non-empty string');
    if (await workspaceRoots.isDefault(path)) return fail('cannot-remove-default', 'default root cannot be removed');
    try {
      // An empty result means that the path is no root that can be removed, which is an ordinary
      // refusal; a thrown error is a failed removal.
      const removal = await workspaceRoots.remove(path, removeRoot);
      if (!removal) return fail('not-an-additional-root', 'path is not a removable project root');
      // The stored spelling goes back to the window, while the runtime path serves the audit row
      // and the undo.
      const { storedPath: removed, runtimePath, completed, prunedGrants, ...told } = removal;
      const { operationId, detachedSessions, liveScopesRevoked } = told;
      // The row says whether cleanup is still pending, and lists the pruned grants in detail just
      // when there are some. The window is told their number.
      auditWorkspace(auditLogger, 'workspace-remove-root', {
        channel: removeRoot,
        path: runtimePath,
        operationId,
        cleanupPending: !completed,
        prunedGrants: prunedGrants.length,
        detachedSessions,
        liveScopesRevoked,
        ...(prunedGrants.length > 0 && {
          prunedPatterns: prunedGrants.map(({ toolName: tool, tier, path: pattern }) => ({
            tool,
            tier,
            path: pattern,
          })),
        }),
      });
      // An undo is offered once the removal has completed; otherwise the window learns that
      // cleanup is pending. The undo token passes the same checks as a newly picked folder.
      return {
        ok: true,
        removed,
        roots: roots(),
        prunedGrants: prunedGrants.length,
        ...(completed
          ? { undoToken: tokens.mint(sender.contents.id, { path: runtimePath, gesture: 'undo' }) }
          : { cleanupPending: true }),
      };
    } catch (error) {
      log.error({ err: error, path: redactHomePathsInText(path) }, 'a workspace folder was not removed');
      return fail('lifecycle-failed', 'workspace lifecycle update failed');
    }
  });
}

async function askForFolder(sender: MessageSender): Promise<string | undefined> {
  // Falls back to the main window when the sender has none of its own. With no window at all the
  // result is undefined, the same as a canceled dialog.
  const window = appWindowOf(sender.contents.id) ?? mainWindow();
  const [path] = (await window?.dialogs.openFolders({ title: t('chatPreviewRail.pickRootTitle') })) ?? [];
  return path;
}

async function folderFailure(path: string): Promise<'not-found' | 'not-a-dir' | undefined> {
  try {
    // stat follows links, so a link to a folder passes. Any failure of stat, such as a lack of
    // permission, is reported as 'not-found'.
    return (await stat(path)).isDirectory() ? undefined : 'not-a-dir';
  } catch {
    return 'not-found';
  }
}

/** Anything but the settings is a fault of ours, which the window is told of as one. */
function refusalOf(error: unknown): IpcFailure {
  if (error instanceof SettingsUnreadableError) return fail(codeOf(error));
  throw error;
}

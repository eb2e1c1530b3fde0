/*
 * Parses the texts of folder and reviewer commands, runs them and announces what changed. Both
 * handlers take the same path: a parse error is returned as it stands, and the broadcast follows
 * only on a success of a verb other than the one that reads.
 */
import { isRecord } from '../../../shared/is-record.ts';
import { PERMISSIONS } from '../../../shared/ipc-channels.ts';
import {
  dispatchPermissionDirCommand,
  dispatchPermissionReviewerCommandWithRewire,
  workspaceLifecycleOf,
} from '../../permissions/slash/permission-slash-commands.ts';
import {
  parsePermissionDirCommand,
  parsePermissionReviewerCommand,
} from '../../permissions/slash/permission-slash-parser.ts';
import type { PermissionsDomainContext } from './permissions-context.ts';

// The settings send the same texts that the user can type behind "/permission dir" and "/permission reviewer".

const intent = { intent: 'payload', auditIntent: true } as const;
/**
 * Anything but a string becomes an empty text, so the parser decides what a request without
 * arguments means.
 */
const textOf = (request: unknown): string =>
  isRecord(request) && typeof request.rawArgs === 'string' ? request.rawArgs : '';

export function registerCommandHandlers(context: PermissionsDomainContext): void {
  const { handle, permissionManager } = context;

  handle(PERMISSIONS.dirDispatch, intent, async (_sender, request) => {
    const command = parsePermissionDirCommand(textOf(request));
    if ('error' in command) return command;
    // There is no conversation here that the folder could be opened in.
    if (command.session) return { ok: false, error: 'session-scope-unavailable' };
    const { workspaceRoots } = context;
    // Without workspace roots the dispatcher gets undefined in place of a lifecycle.
    const result = await dispatchPermissionDirCommand(command, workspaceRoots && workspaceLifecycleOf(workspaceRoots));
    if (result.ok && command.verb !== 'list') permissionManager?.broadcastConfigChanged();
    return result;
  });

  handle(PERMISSIONS.reviewerDispatch, intent, async (_sender, request) => {
    const command = parsePermissionReviewerCommand(textOf(request));
    if ('error' in command) return command;
    // The callback looks up rewireReviewerAgent when it is called and not at registration; without
    // one it resolves and does nothing.
    const result = await dispatchPermissionReviewerCommandWithRewire(command, async (settings) =>
      context.rewireReviewerAgent?.(settings),
    );
    if (result.ok && command.verb !== 'show') permissionManager?.broadcastConfigChanged();
    return result;
  });
}

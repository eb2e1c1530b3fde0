/*
 * Builds the context by which the tool calls of a turn are judged, from the turn's options, its
 * loop and the current invocation. Most values are fixed when it is built, but the directories can
 * be read again later, and grants go back to the loop.
 */
import { definedFields } from '../../../shared/defined-fields.ts';
import type { ToolPermissionContext } from '../contracts.ts';
import { currentInvocationAuthority } from '../invocation-authority.ts';
import type { Turn } from './turn-state.ts';

const INTENT_CHARS = 2_000;

/** On whose behalf the calls of a turn run, and where they may work. */
export function permissionContext(turn: Turn): ToolPermissionContext {
  const { loop, options, input, approvalReasonPrefix } = turn;
  const { deps, history } = loop;
  // Kept as a function so that a later call sees directories granted meanwhile. The Set drops
  // duplicates and keeps the first place of each.
  const directories = () => [
    ...new Set([
      ...loop.sessionAdditionalDirectories,
      ...loop.turnAdditionalDirectories,
      ...(deps.getAdditionalDirectories?.() ?? deps.additionalDirectories ?? []),
    ]),
  ];
  // Skips assistant rows without text, so the step is the latest one that says something.
  const step = history.getMessages().findLast((row) => row.role === 'assistant' && row.content !== '');
  return definedFields<ToolPermissionContext>({
    trustOrigin: options.inputOrigin ?? 'unknown',
    headless: deps.headless === true,
    approvalSurface: deps.approvalSurface,
    ownerUnattended: currentInvocationAuthority()?.ownerUnattended === true,
    remoteControllerAuthority: options.remoteControllerAuthority,
    ...(approvalReasonPrefix !== undefined && {
      otherPrincipal: true,
      floor: { code: 'other-principal', reason: approvalReasonPrefix },
    }),
    userIntent: input.slice(0, INTENT_CHARS),
    currentTaskStep: step?.role === 'assistant' ? step.content.slice(0, INTENT_CHARS) : undefined,
    additionalDirectories: directories(),
    getAdditionalDirectories: directories,
    // A turn grant and a session grant go to separate lists of the loop.
    onTurnDirectoryGrant: (directory) => loop.addTurnAdditionalDirectory(directory),
    onSessionDirectoryGrant: (directory) => loop.addSessionAdditionalDirectory(directory),
    allowedPluginIds: deps.allowedPluginIds,
  });
}

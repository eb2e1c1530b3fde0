import { dirname } from 'node:path';
import { isPathWithin } from '../../../shared/path-within.ts';
import type { ApprovalDecision } from '../../permissions/contracts.ts';
import { canonicalPathOf } from './canonical-path.ts';
import type { ToolCall } from '../tool-call.ts';

// The host's file tools work in the folders of the conversation and refuse every other path. A call that wants to go
// beyond them is therefore put to the user as a question about the folder, before the tool can only say no.

/** The first path of the call that lies in none of its folders. */
export function pathOutsideFolders(call: ToolCall): string | undefined {
  const { tool, category, cwd, targets, allowedDirectories, services } = call;
  if (tool.source !== 'builtin' || category === 'shell' || targets.length === 0) return undefined;
  if (category === 'read' && !services.readsAreConfined?.()) return undefined;
  const folders = [cwd, ...allowedDirectories].map(canonicalPathOf);
  return targets.find((path) => !folders.some((folder) => isPathWithin(folder, canonicalPathOf(path))));
}

export const folderQuestionOf = (path: string) => ({
  kind: 'out-of-allowed-dir' as const,
  outOfAllowedDir: { candidatePath: path, suggestedParent: dirname(path) },
});

/** For this call the path alone is open; for longer, the folder that the user chose. */
export async function openAnsweredFolder(call: ToolCall, answer: ApprovalDecision): Promise<void> {
  const { outsidePath, permissionContext, services } = call;
  if (outsidePath === undefined) return;
  call.openedPaths = call.targets;
  const directory = answer.rememberPattern;
  if (!directory || (answer.choice !== 'allow-session' && answer.choice !== 'allow-always')) return;
  const from = [...call.allowedDirectories];
  const isForGood = answer.choice === 'allow-always';
  if (isForGood) await services.openDirectoryForGood?.(directory);
  else permissionContext.onSessionDirectoryGrant?.(directory);
  const scope = isForGood ? 'always' : 'session';
  services.approvalGate?.recordApprovedDirectoryMutation?.(answer, {
    scope,
    directory,
    from,
    to: [...from, directory],
  });
  await services.audit.auditPermissionGrant({ ...call.audited, directory, grantLifetime: scope });
}

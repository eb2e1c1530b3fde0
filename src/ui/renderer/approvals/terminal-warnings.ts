/*
 * Makes the texts for a command that goes to a terminal: one line that tells its target, and a
 * list of warnings. Both take the terminal scope from the request's approval memory; without that
 * scope there is no target line, and only the warning about external content can remain. The
 * 'manual' lane picks the wording for the host terminal and its physical folder.
 */
import type { Translate } from '../../../i18n/runtime.ts';
import type { ApprovalCard, TerminalCommandScope } from '../../../shared/approval.ts';
import { isPathWithin } from '../../../shared/path-within.ts';
import { listLookAlikes } from './look-alike-characters.ts';

// A command that is typed into a terminal runs as the user's own: it is shown where it goes and what is odd about it.

const terminalScopeOf = ({ approvalMemory }: ApprovalCard): TerminalCommandScope | undefined =>
  approvalMemory?.kind === 'key' && approvalMemory.scope.kind === 'terminal-command' ? approvalMemory.scope : undefined;

export function terminalTargetLine(
  request: ApprovalCard,
  t: Translate,
  shownTerminal?: { tabId: string; label: string },
): string | undefined {
  const scope = terminalScopeOf(request);
  const command = request.args['command'];
  if (!scope || typeof command !== 'string') return undefined;
  // A label is used only when it belongs to the very tab in the scope; otherwise the tabId is
  // shown, so the command is not put down to another terminal.
  const terminal = shownTerminal?.tabId === scope.tabId ? shownTerminal.label : scope.tabId;
  const { shell = '', cwd = '', physicalCwd = '' } = scope;
  return scope.lane === 'manual'
    ? t('toolApprovalDialog.hostTerminalTarget', { command, terminal, shell, cwd: physicalCwd })
    : t('toolApprovalDialog.terminalTarget', { command, terminal, cwd });
}

export function terminalApprovalWarnings(request: ApprovalCard, t: Translate): string[] {
  const warnings: string[] = [];
  if (request.hostTerminalAfterExternalContent) {
    warnings.push(t('toolApprovalDialog.hostTerminalAfterExternalContent'));
  }
  const scope = terminalScopeOf(request);
  if (!scope) return warnings;
  const isOwn = scope.lane === 'manual';
  if (isOwn) warnings.push(t('toolApprovalDialog.hostTerminalWarning'));
  const command = request.args['command'];
  const list = typeof command === 'string' ? listLookAlikes(command) : undefined;
  if (list) warnings.push(t('toolApprovalDialog.terminalLookalike', { list }));
  const { cwdForMatch, cwd = '', physicalCwd = '' } = scope;
  const allowed = request.evaluationContext?.allowedDirectories;
  // Slashes at the end are cut only when a character stands before them: "/work/" becomes "/work",
  // but "/" stays whole.
  const isAllowed = (folder: string) => isPathWithin(folder.replace(/(?<=.)\/+$/, ''), cwdForMatch!);
  // An empty list of folders does warn, since nothing in it can match, whereas a missing context
  // or folder leaves the check out. The test for undefined also has to come before isAllowed,
  // which takes cwdForMatch as given.
  if (allowed && cwdForMatch !== undefined && !allowed.some(isAllowed)) {
    warnings.push(
      isOwn
        ? t('toolApprovalDialog.hostTerminalOutsideAllowed', { cwd: physicalCwd })
        : t('toolApprovalDialog.terminalOutsideAllowed', { cwd }),
    );
  }
  return warnings;
}

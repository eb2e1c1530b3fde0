/*
 * Turns the words typed after /permission into the text shown as the answer. runPermissionCommand
 * has them parsed by dispatchPermissionSlash, and the kind of the result picks a helper, which
 * calls a dispatcher or the permission manager and puts the outcome into translated text. The
 * services arrive with the call as needs, and no state is kept here between calls. Refusals that
 * the dispatchers report come back as ordinary answers, while unexpected errors reject the
 * promise.
 */
import { t } from '../../../i18n/runtime.ts';
import { CodedError } from '../../../shared/coded-error.ts';
import { displayPath } from '../../home/display-path.ts';
import type { ApprovalGate } from '../approval/approval-gate.ts';
import { applyPermissionModeCommand } from '../approval/permission-mode-change.ts';
import type { AuditLogger } from '../audit/audit-logger.ts';
import type { PermissionManager } from '../permission-manager.ts';
import { dispatchPermissionSlash } from './permission-slash.ts';
import { dispatchPermissionAuditCommand } from './permission-slash-audit.ts';
import {
  dispatchPermissionDirCommand,
  dispatchPermissionReviewerCommandWithRewire,
  type WorkspaceLifecycle,
} from './permission-slash-commands.ts';
import { dispatchPermissionHooksCommand, type HookTrustOperations } from './permission-slash-hooks.ts';
import type {
  PermissionAuditCommand,
  PermissionDirCommand,
  PermissionHooksCommand,
  PermissionModeSlash,
  PermissionReviewerCommand,
  PermissionRulesCommand,
} from './permission-slash-parser.ts';
import { isRuleSpecifier, normalizeRuleSpecifierInput } from '../rules/rule-specifier.ts';
import type { ReviewerSettings } from '../settings/reviewer-settings.ts';

// What the user reads when they command permissions from the chat.

export interface PermissionCommandNeeds {
  /**
   * Must exist, since mode and rules are read from it directly. Without hookTrust or auditLogger
   * the commands about them still answer, with a text saying that there is nothing to show.
   */
  readonly permissionManager: PermissionManager;
  readonly approvalGate?: ApprovalGate | undefined;
  readonly auditLogger?: AuditLogger | undefined;
  readonly workspace?: WorkspaceLifecycle | undefined;
  readonly hookTrust?: HookTrustOperations | undefined;
  readonly rewireReviewer?: ((settings: ReviewerSettings) => Promise<void>) | undefined;
}

/** The conversation in which the command was typed. */
export interface CommandedConversation {
  /**
   * Receives the canonical path from the folder check, not the text that was typed.
   */
  addSessionAdditionalDirectory(directory: string): void;
}

type Vars = Readonly<Record<string, string | number>>;
const say = (key: string, vars?: Vars) => t(`be_permissionSlash.${key}`, vars);
/**
 * An empty list gives an empty string, which callers rely on when they fall back to another text
 * with ||.
 */
const listOf = (items: readonly string[]) => items.map((item) => `- ${item}`).join('\n');

/** Most refusals have a text of their own in the windows; the others are written for people already. */
function refusalText(error: string): string {
  // The hyphenated code becomes a camel-case key: 'invalid-path' is looked up as
  // formatIpcError.invalidPath.
  const key = `formatIpcError.${error.replace(/-([a-z])/g, (_, letter: string) => letter.toUpperCase())}`;
  const text = t(key);
  // Getting the key itself back is taken as the sign that no text exists for it, and the error is
  // then shown as it came.
  return text === key ? error : text;
}

export async function runPermissionCommand(
  args: string,
  conversation: CommandedConversation,
  needs: PermissionCommandNeeds,
): Promise<string> {
  // The command name is put back because the dispatcher takes the whole line. The origin is fixed
  // here and not passed in, so a caller must hand over nothing but what the user typed.
  const slash = dispatchPermissionSlash(`/permission ${args}`, 'user-keyboard');
  switch (slash.kind) {
    case 'show-current':
      return showCurrent(needs);
    case 'parse-error':
      return slash.error;
    case 'mode':
      return changeMode(slash.cmd, needs);
    case 'dir':
      return changeFolders(slash.cmd, conversation, needs);
    case 'reviewer':
      return changeReviewer(slash.cmd, needs);
    case 'rules':
      return changeRules(slash.cmd, needs);
    case 'hooks':
      return changeHooks(slash.cmd, needs);
    case 'audit':
      return showAudit(slash.cmd, needs);
    // The line built above starts with /permission, not /allow, and its origin is the keyboard, so
    // these kinds are treated as a programming error and not as an answer. Naming them keeps the
    // switch exhaustive: a new kind without a case is then noticed by the type check.
    case 'allow':
    case 'rejected-non-user-origin':
      throw new Error(`/permission cannot be ${slash.kind}`);
  }
}

async function showCurrent(needs: PermissionCommandNeeds): Promise<string> {
  // A list only reads settings, so no lifecycle is needed and undefined is passed.
  const folders = await dispatchPermissionDirCommand(LIST_FOLDERS, undefined);
  // With the verb 'show' the dispatcher returns before it writes or rewires, so asking for the
  // state changes nothing.
  const reviewer = await changeReviewer({ verb: 'show', value: '' }, needs);
  const mode = say('mode', { mode: needs.permissionManager.getMode() });
  return [
    mode,
    reviewer,
    folders.ok && folders.verb === 'list' ? foldersText(folders.effective) : '',
    say('usage'),
  ].join('\n');
}

/**
 * The same value that the parser gives for "dir list", so this answer and that command show the
 * same folders.
 */
const LIST_FOLDERS: PermissionDirCommand = { verb: 'list', path: '', session: false, acknowledgeWarnings: false };
const foldersText = (folders: readonly string[]) => `${say('folders')}\n${listOf(folders.map(displayPath))}`;

async function changeMode(command: PermissionModeSlash, needs: PermissionCommandNeeds): Promise<string> {
  // Tells applyPermissionModeCommand where the change comes from: a built-in command and an
  // explicit act of the user.
  const approvalBypass = { source: 'builtin-slash', trustOrigin: 'user-keyboard', explicitUserAction: true };
  const change = await applyPermissionModeCommand(command, { ...needs, approvalBypass });
  if (!change.ok) return change.message;
  // The notice itself is not printed. Its presence adds a second line, so the answer has one line
  // without it and two with it.
  return [say('mode', { mode: change.mode }), ...(change.notice ? [say('untilEnd')] : [])].join('\n');
}

async function changeFolders(
  command: PermissionDirCommand,
  conversation: CommandedConversation,
  { workspace }: PermissionCommandNeeds,
): Promise<string> {
  const result = await dispatchPermissionDirCommand(command, workspace);
  if (!result.ok) {
    // A request for acknowledgement is a failure too, so it has to be told apart here. It lists
    // the warnings and says how to go on, where other failures give one refusal text.
    if (!result.requiresAcknowledgement) return refusalText(result.error);
    return `${listOf(result.warnings ?? [])}\n${say('acknowledge')}`;
  }
  if (result.verb === 'list') return foldersText(result.effective);
  if (result.verb === 'deny') return say('folderClosed', { path: command.path });
  // No session directory means that the folder was stored. Otherwise nothing has been opened yet,
  // and the next step must do it in this conversation, or the answer would report an opening that
  // did not happen.
  if (result.sessionDirectory === undefined) return say('folderOpened', { path: command.path });
  conversation.addSessionAdditionalDirectory(result.sessionDirectory);
  return say('folderOpenedHere', { path: command.path });
}

async function changeReviewer(
  command: PermissionReviewerCommand,
  { rewireReviewer }: PermissionCommandNeeds,
): Promise<string> {
  // The wrapper makes a missing rewireReviewer resolve with nothing done, so the new settings are
  // still stored and reported as a success.
  const result = await dispatchPermissionReviewerCommandWithRewire(command, async (settings) =>
    rewireReviewer?.(settings),
  );
  if (!result.ok) return result.error;
  const { mode, fallbackOnError } = result.settings;
  const text = mode === 'disabled' ? say('reviewerOff') : say('reviewerOn', { fallback: fallbackOnError });
  // A notice means that the settings could not be written and hold for the running application
  // only.
  return result.notice ? `${text}\n${say('untilEnd')}` : text;
}

async function changeRules(
  command: PermissionRulesCommand,
  { permissionManager: manager }: PermissionCommandNeeds,
): Promise<string> {
  if (command.sub === 'list') {
    const { rules, errors } = manager.listScopedRules();
    // A rule bound to a project shows its folder in brackets, as in "allow pattern (folder)". One
    // without a project has no such ending.
    const lines = rules.map(({ action, pattern, projectCwd }) =>
      projectCwd === undefined ? `${action} ${pattern}` : `${action} ${pattern} (${displayPath(projectCwd)})`,
    );
    const unreadable = errors.map(({ filePath }) => say('unreadable', { path: filePath }));
    // Files that could not be read are listed after the rules. One of them is enough to suppress
    // the text for "no rules", which would mislead when rules may exist but were not readable.
    return listOf([...lines, ...unreadable]) || say('noRules');
  }
  const { sub, action } = command;
  // Normalised before both the lookup and the change, so that the comparison below and the stored
  // rule use one spelling.
  const pattern = normalizeRuleSpecifierInput(command.pattern);
  // Pattern and action must both match: removing "deny x" does not find a rule "allow x" and
  // answers that the rule is unknown.
  if (sub === 'remove' && !manager.rules.some((rule) => rule.pattern === pattern && rule.action === action)) {
    return say('ruleUnknown', { rule: `${action} ${pattern}` });
  }
  try {
    // Removal takes one way for both kinds of pattern. When adding, a rule specifier is stored as
    // a rule of the user, and anything else goes to the methods for always allowed or always
    // denied entries.
    if (sub === 'remove') await manager.removeRulePersist({ pattern, action }, { kind: 'user' });
    else if (isRuleSpecifier(pattern)) await manager.addRulePersist({ pattern, action }, { kind: 'user' });
    else if (action === 'allow') await manager.addAlwaysAllowedPersist(pattern);
    else await manager.addAlwaysDeniedPersist(pattern);
  } catch (error) {
    // A coded error carries a message fit for the answer. Others are passed on, so that a real
    // fault is not shown as a refusal.
    if (error instanceof CodedError) return error.message;
    throw error;
  }
  return say(sub === 'add' ? 'ruleAdded' : 'ruleRemoved', { rule: `${action} ${pattern}` });
}

async function changeHooks(command: PermissionHooksCommand, { hookTrust }: PermissionCommandNeeds): Promise<string> {
  if (!hookTrust) return say('noHooks');
  const result = await dispatchPermissionHooksCommand(command, hookTrust);
  if (!result.ok) return result.error;
  // Accept, disable and reject share one confirmation; only a list has items to print.
  if (result.verb !== 'list') return say('hooksChanged');
  const lines = [
    ...result.active.map(({ fileName: name }) => say('hookActive', { name })),
    ...result.disabled.map(({ fileName: name }) => say('hookDisabled', { name })),
  ];
  return listOf(lines) || say('noHooks');
}

function showAudit(command: PermissionAuditCommand, { auditLogger }: PermissionCommandNeeds): string {
  if (!auditLogger) return say('noAudit');
  const result = dispatchPermissionAuditCommand(command, {
    auditDir: auditLogger.getAuditDir(),
    secret: auditLogger.getPermissionAuditSecret(),
    sealStore: auditLogger.getPermissionAuditSealStore(),
  });
  if (!result.ok) return say('noAudit');
  if (result.verb === 'verify') {
    // firstBrokenFile can be absent, and the default keeps the variable for the text a string.
    const { intact, totalEntries: entries, totalFiles: files, firstBrokenFile: file = '' } = result;
    return intact ? say('auditIntact', { entries, files }) : say('auditBroken', { file });
  }
  // Values that are not strings become empty, so an entry without a tool ends after its decision
  // and does not print "undefined".
  const shown = (value: unknown) => (typeof value === 'string' ? value : '');
  return (
    listOf(result.entries.map(({ ts, decision, tool }) => [ts, decision, tool].map(shown).join(' '))) || say('noAudit')
  );
}

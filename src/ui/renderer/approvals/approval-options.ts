/*
 * Works out which lasting answers a card may offer for a request and what each of them stores and
 * sends. approvalOptions picks one builder by the kind of request, and the builder turns the
 * host's limits into a list of options, each with a finished PlannedAnswer. Nothing is stored or
 * sent here: whoever takes an option must carry out its save first and then give its choice. The
 * special cases are tested before the general ones, since a request may fit several.
 */
import type { Translate } from '../../../i18n/runtime.ts';
import type { ApprovalCardRule, UserApprovalRecordEntry } from '../../../contract/types/permissions.ts';
import type { ApprovalAnswerExtras, ApprovalCard, ApprovalChoice } from '../../../shared/approval.ts';
import { isSessionOnlyApprovalMemoryScope } from '../../../shared/permission-vocabulary.ts';
import { rememberScopeLabel } from './approval-rows.ts';

// What a card offers beside allowing and denying once, and what each choice saves and answers. It never offers more than the
// host allows for the request.

export type WiderChoice = 'allow-session' | 'allow-project' | 'allow-everywhere' | 'deny-always' | 'reviewer';

/**
 * What is to be done when an option is taken. Without save there is nothing to store, and the
 * choice alone carries the decision.
 */
export interface PlannedAnswer {
  /** Stored first. The answer is given only when that succeeded. */
  readonly save?: Pick<UserApprovalRecordEntry, 'decision' | 'scope' | 'rule'>;
  /**
   * What the host is told about the waiting call. Beside a saved rule this is just a single allow
   * or deny, since the rule takes care of later calls.
   */
  readonly choice: ApprovalChoice;
  readonly rememberPattern?: string;
  readonly extras?: ApprovalAnswerExtras;
  /** Less than the user chose: the home stores nothing at the moment. */
  readonly isFallback?: true;
}

/**
 * One button or entry of the card, with its answer already worked out, so that the view needs to
 * know nothing about scopes.
 */
export interface ApprovalOption {
  readonly choice: WiderChoice;
  readonly label: string;
  /** What exactly it covers. */
  readonly covers?: string;
  /**
   * Set where covers is a folder or a rule and not a sentence.
   */
  readonly isCode?: boolean;
  readonly answer: PlannedAnswer;
}

export interface ApprovalOptions {
  readonly variant: 'shell' | 'exact' | 'path-grant' | 'one-shot' | 'network';
  readonly options: readonly ApprovalOption[];
  /** Why none of them lasts. */
  readonly alwaysUnavailable?: string | undefined;
  /** The scopes for which the user may write a rule of their own. */
  readonly ruleForm?: { readonly pattern: string; readonly scopes: readonly ApprovalCardRule['scope'][] } | undefined;
}

const LABELS = {
  'allow-session': 'toolApprovalDialog.allowSession',
  'allow-project': 'toolApprovalDialog.allowProject',
  'allow-everywhere': 'toolApprovalDialog.allowEverywhere',
  'deny-always': 'toolApprovalDialog.denyAlways',
} as const;

/**
 * Leads from the scope of a rule to the choice that stands for it; 'always' becomes
 * 'allow-everywhere'.
 */
const RULE_SCOPES = { session: 'allow-session', project: 'allow-project', always: 'allow-everywhere' } as const;

/**
 * The order matters. A user's own surface and a folder have answers of their own, and the floor
 * case must come before the test for durable records, or a request that allows only the session
 * could end up with no option at all.
 */
export function approvalOptions(request: ApprovalCard, t: Translate): ApprovalOptions {
  if (request.userOwnedSurface && !request.userOwnedSurfaceReviewFallback) return surfaceOptions(t);
  if (request.kind === 'out-of-allowed-dir') return folderOptions(request, t);
  if (request.floorSessionAllowed) return floorOptions(t);
  // Such a request can be allowed or denied just this once. An absent durableApprovalRecordAllowed
  // does not count as a refusal.
  if (request.durableApprovalRecordAllowed === false || request.category === 'agent-action') {
    return { variant: 'one-shot', options: [] };
  }
  // Only the built-in shell gets rules for commands. A shell tool from another source is
  // remembered by its exact call, and an absent source means built-in.
  const isShellCommand = request.toolCategory === 'shell' && (request.source ?? 'builtin') === 'builtin';
  return isShellCommand ? shellOptions(request, t) : exactOptions(request, t);
}

/** The rule of an answer, for the call as it is and for those like it. */
export function ruleAnswer({ action, scope, pattern }: ApprovalCardRule): PlannedAnswer {
  // 'project' and 'always' are both stored as 'persistent', and the scope inside the rule keeps
  // them apart. So allowing for a project saves scope 'persistent' with a rule of scope 'project',
  // and answers 'allow-once'. The pattern key is left out when there is none.
  return {
    save: {
      decision: action,
      scope: scope === 'session' ? 'session' : 'persistent',
      rule: { action, scope, ...(pattern !== undefined && { pattern }) },
    },
    choice: action === 'deny' ? 'deny-once' : 'allow-once',
  };
}

function surfaceOptions(t: Translate): ApprovalOptions {
  // Both options let the present call through once. They differ in the extra value alone, and
  // neither saves a record.
  const answer = (userOwnedSurfaceChoice: 'allow' | 'auto'): PlannedAnswer => ({
    choice: 'allow-once',
    extras: { userOwnedSurfaceChoice },
  });
  return {
    variant: 'one-shot',
    options: [
      { choice: 'allow-session', label: t(LABELS['allow-session']), answer: answer('allow') },
      { choice: 'reviewer', label: t('toolApprovalDialog.decisionReviewer'), answer: answer('auto') },
    ],
  };
}

/** For as long as there is no sandbox, every command would be asked about. */
const floorOptions = (t: Translate): ApprovalOptions => ({
  variant: 'shell',
  options: [
    {
      choice: 'allow-session',
      label: t(LABELS['allow-session']),
      answer: ruleAnswer({ action: 'allow', scope: 'session' }),
    },
  ],
});

function folderOptions(request: ApprovalCard, t: Translate): ApprovalOptions {
  const { outOfAllowedDir, allowedChoices, homeFolderRefused } = request;
  const folder = outOfAllowedDir?.suggestedParent;
  // Without a suggested folder nothing is offered, which is what the folder! below relies on.
  // Absent allowedChoices set no limit.
  const offers = (choice: ApprovalChoice) => folder && (allowedChoices?.includes(choice) ?? true);
  const open = (choice: 'allow-session' | 'allow-everywhere', answer: ApprovalChoice): ApprovalOption => ({
    choice,
    label: t(choice === 'allow-session' ? 'toolApprovalDialog.allowFolderSession' : LABELS[choice]),
    covers: folder!,
    isCode: true,
    answer: { choice: answer, rememberPattern: folder! },
  });
  // The folder travels as rememberPattern and nothing is saved first. A refused home folder takes
  // away the lasting option but leaves the one for the session.
  return {
    variant: 'path-grant',
    options: [
      ...(offers('allow-session') ? [open('allow-session', 'allow-session')] : []),
      ...(offers('allow-always') && !homeFolderRefused ? [open('allow-everywhere', 'allow-always')] : []),
    ],
    alwaysUnavailable: homeFolderRefused ? t('toolApprovalDialog.alwaysUnavailableHome') : undefined,
  };
}

function shellOptions(request: ApprovalCard, t: Translate): ApprovalOptions {
  const { shellRule, homeFolderRefused, sessionId } = request;
  const alwaysUnavailable = t('toolApprovalDialog.alwaysUnavailableCommand');
  // Without a rule from the host there is nothing that could be stored for this command.
  if (!shellRule) return { variant: 'shell', options: [], alwaysUnavailable };
  const { exactRule, denyRule, sessionAllowed, persistentAllowed, denyAllowed } = shellRule;
  const lasts = persistentAllowed && !homeFolderRefused;
  // The scopes go from narrow to wide, and the buttons keep that order. With a session,
  // sessionAllowed and persistentAllowed it is session, project, always; a refused home folder
  // leaves session alone.
  const scopes: ApprovalCardRule['scope'][] = [
    ...(sessionAllowed && sessionId !== undefined ? (['session'] as const) : []),
    ...(lasts ? (['project', 'always'] as const) : []),
  ];
  // The rule is saved without a pattern, so exactRule is there to be shown. When it is null the
  // option still stands, but says nothing about what it covers.
  const options = scopes.map((scope): ApprovalOption => ({
    choice: RULE_SCOPES[scope],
    label: t(LABELS[RULE_SCOPES[scope]]),
    ...(exactRule !== null && { covers: exactRule, isCode: true }),
    answer: ruleAnswer({ action: 'allow', scope }),
  }));
  // Denying has its own permission and does not depend on persistentAllowed, so it may be offered
  // where no lasting allowance is.
  if (denyAllowed && denyRule !== null && !homeFolderRefused) {
    const answer = ruleAnswer({ action: 'deny', scope: 'always' });
    options.push({ choice: 'deny-always', label: t(LABELS['deny-always']), covers: denyRule, isCode: true, answer });
  }
  // A refused home folder is named before the general reason. The form for a rule of the user's
  // own needs a text to start from and at least one scope, and it gets the same scopes as the
  // buttons.
  return {
    variant: 'shell',
    options,
    alwaysUnavailable: lasts
      ? undefined
      : homeFolderRefused
        ? t('toolApprovalDialog.alwaysUnavailableHome')
        : alwaysUnavailable,
    ruleForm: exactRule !== null && scopes.length > 0 ? { pattern: exactRule, scopes } : undefined,
  };
}

function exactOptions(request: ApprovalCard, t: Translate): ApprovalOptions {
  const { allowedChoices, approvalMemory, homeFolderRefused, sessionId, projectCwd } = request;
  // Some remembered keys hold for a session only. They rule out every lasting option below,
  // whatever allowedChoices says.
  const isSessionOnly = approvalMemory?.kind === 'key' && isSessionOnlyApprovalMemoryScope(approvalMemory.scope);
  const offers = (choice: ApprovalChoice) => allowedChoices?.includes(choice) ?? true;
  const lasts = offers('allow-always') && !isSessionOnly && !homeFolderRefused;
  // Here the record has no rule and the choice sent tells the scope as well. The place goes into
  // the label, so the user reads where the answer will hold.
  const option = (
    choice: keyof typeof LABELS,
    place: string,
    scope: UserApprovalRecordEntry['scope'],
    answer: ApprovalChoice,
  ): ApprovalOption => ({
    choice,
    label: t(LABELS[choice]),
    covers: rememberScopeLabel(request, place, t),
    answer: { save: { decision: choice === 'deny-always' ? 'deny' : 'allow', scope }, choice: answer },
  });
  const options: ApprovalOption[] = [];
  if (sessionId !== undefined && offers('allow-session')) {
    options.push(option('allow-session', t('toolApprovalDialog.scopeSession'), 'session', 'allow-session'));
  }
  if (lasts && projectCwd !== undefined) {
    options.push(option('allow-project', projectCwd, 'persistent', 'allow-always'));
  }
  // With a project '/p', a session and no limits the list is session, project, everywhere, deny.
  // Without a project only session and everywhere remain, because the lasting denial is stored for
  // the project.
  if (lasts) {
    options.push(option('allow-everywhere', t('toolApprovalDialog.scopeEverywhere'), 'global', 'allow-always'));
    if (projectCwd !== undefined) options.push(option('deny-always', projectCwd, 'persistent', 'deny-once'));
  }
  // The home folder is given as the reason only where it is what stands in the way; a key for the
  // session alone could not last anyway.
  return {
    variant: 'exact',
    options,
    alwaysUnavailable: homeFolderRefused && !isSessionOnly ? t('toolApprovalDialog.alwaysUnavailableHome') : undefined,
  };
}

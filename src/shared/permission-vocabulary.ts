import { isRiskLevel, type RiskLevel, type RiskVerdict } from './risk-verdict.ts';

// The closed lists of words that cards, handlers and stores exchange about permissions. Anything else is refused.

/** How much runs without a question, from the least to the most. */
export const PERMISSION_MODES = ['strict', 'default', 'auto', 'allow'] as const;
export type PermissionMode = (typeof PERMISSION_MODES)[number];
export const DEFAULT_PERMISSION_MODE: PermissionMode = 'strict';

/** What belongs to the user and not to the agent: their own browser tabs and their terminal. */
const USER_OWNED_SURFACES = ['browser', 'host-terminal'] as const;
export type UserOwnedSurface = (typeof USER_OWNED_SURFACES)[number];

const USER_OWNED_SURFACE_CHOICES = ['allow', 'auto', 'ask'] as const;
export type UserOwnedSurfaceChoice = (typeof USER_OWNED_SURFACE_CHOICES)[number];

const BROWSER_SITE_CHOICES = ['this-site', 'any-site'] as const;
export type BrowserSiteChoice = (typeof BROWSER_SITE_CHOICES)[number];

const SHELL_RULE_SAVE_SCOPES = ['session', 'project', 'always'] as const;
export type ShellRuleSaveScope = (typeof SHELL_RULE_SAVE_SCOPES)[number];

const SESSION_ONLY_APPROVAL_MEMORY_SCOPES = ['browser-origin', 'browser-agent-tabs', 'terminal-command'];

/** The home could not store the change: it holds for this run only. */
export const HOME_FOLDER_REFUSED_NOTICE = 'home-folder-refused';

const isOneOf =
  <T extends string>(words: readonly T[]) =>
  (value: unknown): value is T =>
    words.some((word) => word === value);

export const isPermissionMode = isOneOf(PERMISSION_MODES);
export const isUserOwnedSurface = isOneOf(USER_OWNED_SURFACES);
export const isUserOwnedSurfaceChoice = isOneOf(USER_OWNED_SURFACE_CHOICES);
export const isBrowserSiteChoice = isOneOf(BROWSER_SITE_CHOICES);
export const isShellRuleSaveScope = isOneOf(SHELL_RULE_SAVE_SCOPES);

/** An answer about such a target is forgotten with its conversation and never reaches a file. */
export const isSessionOnlyApprovalMemoryScope = (scope: { readonly kind?: unknown }): boolean =>
  SESSION_ONLY_APPROVAL_MEMORY_SCOPES.some((kind) => kind === scope.kind);

/** The risk that is stored with a remembered answer, so that a later and riskier call isn't covered by it. */
export function resolveUserApprovalVerdict({
  reviewerVerdict,
  ruleVerdict,
  toolCategory,
}: {
  reviewerVerdict?: RiskVerdict;
  ruleVerdict?: RiskVerdict;
  toolCategory: string;
}): RiskLevel {
  const judged = [reviewerVerdict?.level, ruleVerdict?.level].find(isRiskLevel);
  if (judged) return judged;
  if (toolCategory === 'shell') return 'high';
  return toolCategory === 'read' ? 'low' : 'medium';
}

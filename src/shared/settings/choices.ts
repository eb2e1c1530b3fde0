import { isRecord } from '../is-record.ts';
import { isNonNegativeSafeInteger, isPositiveSafeInteger } from '../safe-integer.ts';
import { isFlag, keepValid, oneOf } from './keep-valid.ts';

// The sections that hold a choice or two each.

export interface HomeDocsSettings {
  /** Packaged documents of the home replace the user's untouched copies without asking. */
  keepLatest: boolean;
}
export const DEFAULT_HOME_DOCS: Readonly<HomeDocsSettings> = Object.freeze({ keepLatest: false });
export const normalizeHomeDocs = (stored: unknown) =>
  keepValid<HomeDocsSettings>(DEFAULT_HOME_DOCS, stored, { keepLatest: isFlag });

/** The part of `permissions` that lies in these settings; the rest of it belongs to the permission settings. */
export interface PermissionSettings {
  ownerAwayAutoSkipMinutes: number;
}
export const DEFAULT_PERMISSIONS: Readonly<PermissionSettings> = Object.freeze({ ownerAwayAutoSkipMinutes: 0 });
export const normalizePermissions = (stored: unknown) =>
  keepValid<PermissionSettings>(DEFAULT_PERMISSIONS, stored, { ownerAwayAutoSkipMinutes: isNonNegativeSafeInteger });

export const WEB_VIEW_PREFERRED_FLOWS = ['in-app', 'system-browser'] as const;
export const isWebViewPreferredFlow = oneOf(WEB_VIEW_PREFERRED_FLOWS);
export interface WebViewSettings {
  preferredFlow: (typeof WEB_VIEW_PREFERRED_FLOWS)[number];
}
export const DEFAULT_WEB_VIEW: Readonly<WebViewSettings> = Object.freeze({ preferredFlow: 'in-app' });
export const normalizeWebView = (stored: unknown) =>
  keepValid<WebViewSettings>(DEFAULT_WEB_VIEW, stored, { preferredFlow: isWebViewPreferredFlow });

export const DOCUMENT_OPEN_MODES = ['direct', 'link'] as const;
export const isDocumentOpenMode = oneOf(DOCUMENT_OPEN_MODES);
export interface DocumentSettings {
  openMode: (typeof DOCUMENT_OPEN_MODES)[number];
}
export const DEFAULT_DOCUMENTS: Readonly<DocumentSettings> = Object.freeze({ openMode: 'direct' });
export const normalizeDocuments = (stored: unknown) =>
  keepValid<DocumentSettings>(DEFAULT_DOCUMENTS, stored, { openMode: isDocumentOpenMode });

const WORK_BOARD_TOOL_APPROVAL_SURFACES = ['chat', 'dialog'] as const;
export const isWorkBoardToolApprovalSurface = oneOf(WORK_BOARD_TOOL_APPROVAL_SURFACES);
export interface WorkBoardSettings {
  toolApprovalSurface: (typeof WORK_BOARD_TOOL_APPROVAL_SURFACES)[number];
}
export const DEFAULT_WORK_BOARD: Readonly<WorkBoardSettings> = Object.freeze({ toolApprovalSurface: 'chat' });
export const normalizeWorkBoard = (stored: unknown) =>
  keepValid<WorkBoardSettings>(DEFAULT_WORK_BOARD, stored, { toolApprovalSurface: isWorkBoardToolApprovalSurface });

// These four keep whatever else their record holds: their readers check what they use.

export interface WebSearchSettings {
  provider: string;
}
export const DEFAULT_WEB_SEARCH: Readonly<WebSearchSettings> = Object.freeze({ provider: 'duckduckgo' });

export interface PrivacySettings {
  piiRedactEnabled: boolean;
}
export const DEFAULT_PRIVACY: Readonly<PrivacySettings> = Object.freeze({ piiRedactEnabled: false });

export interface UpdateSettings {
  autoCheckEnabled: boolean;
  /** The user has seen this version offered and does not want it. */
  skippedVersion?: string;
}
export const DEFAULT_UPDATES: Readonly<UpdateSettings> = Object.freeze({ autoCheckEnabled: true });

export interface AuditSettings {
  auditRotationMaxBytes: number;
  auditRetentionDays: number;
}
export const DEFAULT_AUDIT: Readonly<AuditSettings> = Object.freeze({
  auditRotationMaxBytes: 10 * 1024 * 1024,
  auditRetentionDays: 30,
});

export function layOver<T extends object>(defaults: T, stored: unknown): T {
  return isRecord(stored) ? { ...defaults, ...stored } : { ...defaults };
}

/** A retention of nothing would delete every archive at the next pruning. */
export function normalizeAudit(stored: unknown): AuditSettings {
  const limits = keepValid<AuditSettings>(DEFAULT_AUDIT, stored, {
    auditRotationMaxBytes: isPositiveSafeInteger,
    auditRetentionDays: isPositiveSafeInteger,
  });
  return { ...layOver(DEFAULT_AUDIT, stored), ...limits };
}

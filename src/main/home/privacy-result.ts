/**
 * Describes how an attempt to make the home private ended: held by POSIX modes, held by a Windows
 * access list, or not held. The enforcement field tells these apart, so narrow on it before
 * reading sid, category or reason.
 */
export type QorHomePrivacyCategory =
  | 'posix-root-unsafe'
  | 'system-root-missing'
  | 'directory-failed'
  | 'read-back-failed'
  | 'identity-failed'
  | 'not-protected'
  | 'invalid-owner-grant'
  | 'owner-claim-failed'
  | 'reparse-point'
  | 'extra-principals'
  | 'workspace-extra-principals'
  | 'icacls-failed'
  | 'boundary-link'
  | 'boundary-unlisted';

// Another account that an access list lets in.
export interface ExtraPrincipal {
  readonly sid: string;
  readonly account?: string;
  readonly explicit: boolean;
}

/**
 * A result and not an exception, so callers have to look at it. The POSIX check fills failedPath
 * and reason from the first fault it meets and leaves the optional lists out.
 */
export interface QorHomePrivacyFailure {
  readonly enforcement: 'none';
  readonly home: string;
  readonly failedPath?: string;
  readonly category: QorHomePrivacyCategory;
  readonly reason: string;
  readonly extraPrincipals?: readonly ExtraPrincipal[];
  readonly repairs?: readonly string[];
  readonly diagnostics?: readonly string[];
}

export type QorHomePrivacyResult =
  | { readonly enforcement: 'posix-mode'; readonly home: string }
  | {
      readonly enforcement: 'win32-dacl';
      readonly home: string;
      readonly sid: string;
      readonly repairs?: readonly string[];
      readonly diagnostics?: readonly string[];
    }
  | QorHomePrivacyFailure;

/** Boundary failures are about the layout as a whole: messages name no path for them. */
export const isQorHomeBoundaryCategory = (category: string): boolean =>
  category === 'boundary-link' || category === 'boundary-unlisted';

import type { BrowserOriginScope } from '../../shared/approval.ts';

// A call that acts in one of the user's own browser tabs is approved for that page as it is now. The scope that says so
// counts only as the very object that was issued here, and only until the tab shows another page or changes hands.
const issued = new WeakMap<object, () => boolean>();

export function issueUserOwnedBrowserScope(scope: BrowserOriginScope, isCurrent: () => boolean): BrowserOriginScope {
  const token = Object.freeze({ ...scope });
  issued.set(token, isCurrent);
  return token;
}

export function isIssuedUserOwnedBrowserScope(value: unknown): boolean {
  try {
    return typeof value === 'object' && value !== null && issued.get(value)?.() === true;
  } catch {
    return false;
  }
}

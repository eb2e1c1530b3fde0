import {
  BROWSER_SITE_PERMISSIONS,
  type BrowserSitePermission,
  browserWorkspaceUrl,
} from '../../../shared/browser-workspace.ts';
import type { BrowserWorkspaceStore } from './workspace-store.ts';

/** The document that a guest shows now, in the window that shows the guest. */
export interface PermissionContext {
  readonly guestId: number;
  readonly windowId: number;
  readonly documentGeneration: number;
  readonly url: string;
}

export interface PermissionPrompt {
  readonly windowId: number;
  readonly origin: string;
  readonly permissions: readonly BrowserSitePermission[];
}

export interface SitePermissionNeeds {
  /** Nothing for a guest that is no live tab. */
  readonly currentContext: (guestId: number) => PermissionContext | undefined;
  readonly fullscreenAvailable: (windowId: number) => boolean;
  readonly store: Pick<BrowserWorkspaceStore, 'snapshot' | 'peekDecision'>;
  /** True when the user allows it for this document. */
  readonly prompt: (question: PermissionPrompt) => Promise<boolean>;
}

/** A page that asks more often does not let go of the user: a question lies over the whole window. */
const MAX_QUESTIONS = 3;

type SiteContext = PermissionContext & { readonly origin: string };

// The browser does not say which device a page wants to hear or see through, so it needs both.
const REQUIRED: Readonly<Record<string, readonly BrowserSitePermission[]>> = {
  media: ['camera', 'microphone'],
  ...Object.fromEntries(BROWSER_SITE_PERMISSIONS.map((name) => [name, [name]])),
};

/**
 * What pages may use of the user's machine: what he allowed to the site for good, or to the document that asked. Nothing
 * is remembered of a document that is gone, and a site that he blocked is never asked about again.
 */
export class BrowserSitePermissionPolicy {
  readonly #needs: SitePermissionNeeds;
  readonly #grants = new Set<string>();
  /** Of each guest, since the user last did something in it. */
  readonly #questions = new Map<number, number>();

  constructor(needs: SitePermissionNeeds) {
    this.#needs = needs;
  }

  /** What holds at this moment, without asking anybody. */
  check(guestId: number, permission: string, requestingUrl: string): boolean {
    const context = this.#context(guestId, requestingUrl);
    if (!context) return false;
    if (permission === 'clipboardSanitizedWrite') return true;
    const required = this.#required(context, permission);
    return required !== undefined && required.every((name) => this.#holds(context, name));
  }

  async request(guestId: number, permission: string, requestingUrl: string): Promise<boolean> {
    if (permission === 'clipboardSanitizedWrite') return this.check(guestId, permission, requestingUrl);
    const asking = this.#context(guestId, requestingUrl);
    const required = asking && this.#required(asking, permission);
    if (!required) return false;
    const isCurrent = () => {
      const now = this.#context(guestId, requestingUrl);
      return (
        now?.windowId === asking.windowId &&
        now.documentGeneration === asking.documentGeneration &&
        now.origin === asking.origin
      );
    };
    const { peekDecision } = this.#decisions();
    const isBlocked = () => required.some((name) => peekDecision(asking.origin, name) === 'block');

    const { storageStatus } = await this.#needs.store.snapshot();
    if (storageStatus !== 'ready' || !isCurrent() || isBlocked()) return false;
    const open = required.filter((name) => !this.#holds(asking, name));
    if (open.length === 0) return true;
    const questions = (this.#questions.get(guestId) ?? 0) + 1;
    if (questions > MAX_QUESTIONS) return false;
    this.#questions.set(guestId, questions);
    const { windowId, origin } = asking;
    const isAllowed = await this.#needs.prompt({ windowId, origin, permissions: open });
    // The page may have gone on meanwhile, and the user may have blocked the site instead of answering.
    if (!isAllowed || !isCurrent() || isBlocked()) return false;
    for (const name of open) this.#grants.add(grantOf(asking, name));
    return true;
  }

  /** The user did something in the guest, or it is gone. */
  mayAskAgain(guestId: number): void {
    this.#questions.delete(guestId);
  }

  /** Its document is gone. */
  invalidateGuest(guestId: number): void {
    for (const grant of this.#grants) if (grant.startsWith(`${guestId}:`)) this.#grants.delete(grant);
  }

  invalidateAll(): void {
    this.#grants.clear();
  }

  #decisions() {
    const { store } = this.#needs;
    return { peekDecision: store.peekDecision.bind(store) };
  }

  #context(guestId: number, requestingUrl: string): SiteContext | undefined {
    const context = this.#needs.currentContext(guestId);
    const origin = originOf(context?.url);
    // A frame of another site asks in its own name, which the user does not see anywhere.
    return context && origin && origin === originOf(requestingUrl) ? { ...context, origin } : undefined;
  }

  #required(context: SiteContext, permission: string): readonly BrowserSitePermission[] | undefined {
    const required = Object.hasOwn(REQUIRED, permission) ? REQUIRED[permission] : undefined;
    return required?.includes('fullscreen') && !this.#needs.fullscreenAvailable(context.windowId)
      ? undefined
      : required;
  }

  #holds(context: SiteContext, permission: BrowserSitePermission): boolean {
    const decision = this.#needs.store.peekDecision(context.origin, permission);
    return decision === 'allow' || (decision === 'ask' && this.#grants.has(grantOf(context, permission)));
  }
}

const grantOf = ({ guestId, documentGeneration }: PermissionContext, permission: BrowserSitePermission) =>
  `${guestId}:${documentGeneration}:${permission}`;

function originOf(address: string | undefined): string | undefined {
  const url = browserWorkspaceUrl(address);
  return url === null ? undefined : new URL(url).origin;
}

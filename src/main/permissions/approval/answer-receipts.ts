/*
 * Keeps the extra permissions that came with an allowing answer until the caller that asked
 * collects them. noteAnswer files them under the decision object itself, and the two consume
 * methods give one out when session and subject match, deleting it in the same step. noteAnswer
 * must therefore run before the decision reaches whoever consumes.
 */
import { browserSiteOf } from '../../../shared/browser-site.ts';
import type {
  BrowserSiteChoice,
  UserOwnedSurface,
  UserOwnedSurfaceChoice,
} from '../../../shared/permission-vocabulary.ts';
import type { ApprovalDecision, ApprovalRequest } from '../contracts.ts';
import { noteApprovedShellBinding } from './shell-binding.ts';

// What an answer allows beside its choice, for whoever asked. Each is bound to what the card was about, and is given out
// once.

interface SiteReceipt {
  readonly sessionId: string;
  readonly site: string;
  readonly choice: BrowserSiteChoice;
}

interface SurfaceReceipt {
  readonly sessionId: string;
  readonly surface: UserOwnedSurface;
  readonly choice: UserOwnedSurfaceChoice;
}

export class AnswerReceipts {
  /**
   * Keyed by object identity: a copy of a decision finds nothing, and a receipt nobody collects
   * goes away with its decision.
   */
  readonly #sites = new WeakMap<ApprovalDecision, SiteReceipt>();
  readonly #surfaces = new WeakMap<ApprovalDecision, SurfaceReceipt>();

  noteAnswer(request: ApprovalRequest, decision: ApprovalDecision): void {
    if (!decision.choice.startsWith('allow')) return;
    const { sessionId, browserSite, userOwnedSurface: surface } = request;
    const { browserSiteChoice, userOwnedSurfaceChoice } = decision;
    // Reduced by the same function as the address given on consumption, so another page of the
    // same site still matches.
    const site = browserSite && browserSiteOf(browserSite.url);
    if (sessionId && site !== undefined && browserSiteChoice) {
      this.#sites.set(decision, { sessionId, site, choice: browserSiteChoice });
    }
    if (sessionId && surface && userOwnedSurfaceChoice) {
      this.#surfaces.set(decision, { sessionId, surface, choice: userOwnedSurfaceChoice });
    }
    noteApprovedShellBinding(request, decision);
  }

  consumeBrowserSiteChoice(decision: ApprovalDecision, sessionId: string, url: string): BrowserSiteChoice | undefined {
    const receipt = this.#sites.get(decision);
    // A missing receipt fails here too, as undefined differs from the session id. A mismatch
    // leaves the receipt in place for the right question.
    if (receipt?.sessionId !== sessionId || receipt.site !== browserSiteOf(url)) return undefined;
    this.#sites.delete(decision);
    return receipt.choice;
  }

  consumeUserOwnedSurfaceChoice(
    decision: ApprovalDecision,
    sessionId: string,
    surface: UserOwnedSurface,
  ): UserOwnedSurfaceChoice | undefined {
    const receipt = this.#surfaces.get(decision);
    if (receipt?.sessionId !== sessionId || receipt.surface !== surface) return undefined;
    this.#surfaces.delete(decision);
    return receipt.choice;
  }
}

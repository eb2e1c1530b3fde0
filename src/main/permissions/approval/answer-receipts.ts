import { browserSiteOf } from '../../../shared/browser-site.ts';
import type {
  BrowserSiteChoice,
  UserOwnedSurface,
  UserOwnedSurfaceChoice,
} from '../../../shared/permission-vocabulary.ts';
import type { ApprovalDecision, ApprovalRequest } from '../contracts.ts';
import { matchesShellBinding, sameShellBinding, type ShellBinding, type ShellInputParser } from './shell-binding.ts';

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
  readonly #parseShellInput: ShellInputParser;
  readonly #sites = new WeakMap<ApprovalDecision, SiteReceipt>();
  readonly #surfaces = new WeakMap<ApprovalDecision, SurfaceReceipt>();
  readonly #shellBindings = new WeakMap<ApprovalDecision, ShellBinding>();

  constructor(parseShellInput: ShellInputParser) {
    this.#parseShellInput = parseShellInput;
  }

  noteAnswer(request: ApprovalRequest, decision: ApprovalDecision): void {
    if (!decision.choice.startsWith('allow')) return;
    const { sessionId, browserSite, userOwnedSurface: surface, hostShellExecutionPermitBinding: binding } = request;
    const { browserSiteChoice, userOwnedSurfaceChoice } = decision;
    const site = browserSite && browserSiteOf(browserSite.url);
    if (sessionId && site !== undefined && browserSiteChoice) {
      this.#sites.set(decision, { sessionId, site, choice: browserSiteChoice });
    }
    if (sessionId && surface && userOwnedSurfaceChoice) {
      this.#surfaces.set(decision, { sessionId, surface, choice: userOwnedSurfaceChoice });
    }
    if (matchesShellBinding(request, binding, this.#parseShellInput)) this.#shellBindings.set(decision, binding);
  }

  consumeBrowserSiteChoice(decision: ApprovalDecision, sessionId: string, url: string): BrowserSiteChoice | undefined {
    const receipt = this.#sites.get(decision);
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

  /** The command that is about to run is the one that the card showed. */
  approvalMatchesShellBinding(decision: ApprovalDecision, binding: ShellBinding): boolean {
    const approved = this.#shellBindings.get(decision);
    return approved !== undefined && sameShellBinding(approved, binding);
  }
}

import { useSyncExternalStore } from 'react';
import type { QorNamespace } from '../../../bridge/globals.ts';
import type { ApprovalAnswerExtras, ApprovalCard, ApprovalChoice, ApprovalResponse } from '../../../shared/approval.ts';
import { errorMessageOf } from '../../../shared/error-message.ts';
import type { AccessibilitySignals } from '../accessibility/accessibility-signals.ts';
import { ClaimRegistry } from '../accessibility/claim-registry.ts';
import { useWindowService } from '../shell/window-services.ts';

// The questions that the host waits for an answer to, the oldest first. Whoever asked stands still until one is sent, so a
// reloaded page fetches those that were open before.

export type ApprovalBridge = Pick<
  QorNamespace['approval'],
  'onRequest' | 'onSettled' | 'listPending' | 'respond' | 'selectSentence'
>;

export type DecideApproval = (
  requestId: string,
  choice: ApprovalChoice,
  rememberPattern?: string,
  extras?: ApprovalAnswerExtras,
) => Promise<void>;

export class ApprovalQueue {
  /** Which view draws the question of a conversation. */
  readonly claims = new ClaimRegistry<{ sessionId?: string }>();
  readonly #api: ApprovalBridge | undefined;
  readonly #signals: Pick<AccessibilitySignals, 'signal'>;
  readonly #listeners = new Set<() => void>();
  readonly #answering = new Set<string>();
  /** What ended before the first list arrived, which may still hold it. */
  readonly #settledEarly = new Set<string>();
  #hasList = false;
  #queue: readonly ApprovalCard[] = [];
  #proposal: { readonly requestId: string; readonly choice: ApprovalChoice } | undefined;

  constructor(api: ApprovalBridge | undefined, signals: Pick<AccessibilitySignals, 'signal'>) {
    this.#api = api;
    this.#signals = signals;
  }

  readonly getSnapshot = (): readonly ApprovalCard[] => this.#queue;

  readonly subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  };

  start(): void {
    const api = this.#api;
    if (!api) {
      console.error('[use-approval] the bridge is missing or failed to load: no approval can be shown');
      return;
    }
    api.onRequest((request) => {
      if (this.#queue.some(({ id }) => id === request.id)) return;
      this.#replace([...this.#queue, request]);
      this.#signals.signal('approvalNeeded', `approval:${request.id}`);
    });
    api.onSettled(({ requestId }) => {
      if (typeof requestId !== 'string' || requestId === '') return;
      this.#noteEarly(requestId);
      this.dropSettled([requestId]);
    });
    void this.#fetchOpen(api);
  }

  /** Sends one answer at most. The card goes whatever becomes of it: the host tells nobody that it refused one. */
  readonly decide: DecideApproval = async (requestId, choice, rememberPattern, extras = {}) => {
    const request = this.#queue.find(({ id }) => id === requestId);
    if (this.#answering.has(requestId) || !request) return;
    if (!this.#api) {
      console.error('[use-approval] decide: the bridge is missing');
      return;
    }
    this.#answering.add(requestId);
    this.#noteEarly(requestId);
    try {
      await this.#api.respond(responseTo(request, choice, rememberPattern, extras));
    } catch (error) {
      console.warn('[qor] approval.respond failed:', errorMessageOf(error));
    }
    this.#replace(this.#queue.filter(({ id }) => id !== requestId));
  };

  /** An answer on its way takes its card away itself. */
  readonly dropSettled = (ids: readonly string[]): void => {
    const gone = ids.filter((id) => !this.#answering.has(id));
    if (this.#queue.some(({ id }) => gone.includes(id))) {
      this.#replace(this.#queue.filter(({ id }) => !gone.includes(id)));
    }
  };

  /** What the user's own sentence meant, to be found on the card at once. */
  readonly getProposal = () => this.#proposal;

  /**
   * "/allow only to read it" is about the folder that the conversation asks for. Answers false for any other text; why a
   * sentence was not understood is told to `onRefused`. To be called from the key press.
   */
  readonly takeSentence = (sessionId: string, text: string, onRefused: (error: string, message?: string) => void) => {
    const request = this.#queue.find((one) => one.sessionId === sessionId && one.kind === 'out-of-allowed-dir');
    if (!request || !this.#api || !/^\/allow(?:\s|$)/.test(text.trim())) return false;
    this.#api.selectSentence(request.id, text.trim()).then(
      (answer) => {
        if (!answer.ok) return onRefused(answer.error, answer.message);
        this.#proposal = { requestId: answer.requestId, choice: answer.choice };
        this.#replace(this.#queue);
      },
      (error: unknown) => onRefused('allow-selection-failed', errorMessageOf(error)),
    );
    return true;
  };

  async #fetchOpen(api: ApprovalBridge): Promise<void> {
    try {
      const open = (await api.listPending()) as readonly ApprovalCard[];
      const waiting = open.filter(({ id }) => !this.#answering.has(id) && !this.#settledEarly.has(id));
      const ids = new Set(waiting.map(({ id }) => id));
      this.#replace([...waiting, ...this.#queue.filter(({ id }) => !ids.has(id))]);
    } catch (error) {
      console.warn('[use-approval] listPending failed:', errorMessageOf(error));
    }
    this.#hasList = true;
    this.#settledEarly.clear();
  }

  #noteEarly(requestId: string): void {
    if (!this.#hasList) this.#settledEarly.add(requestId);
  }

  #replace(queue: readonly ApprovalCard[]): void {
    this.#queue = queue;
    for (const id of this.#answering) if (!queue.some((request) => request.id === id)) this.#answering.delete(id);
    for (const listener of [...this.#listeners]) listener();
  }
}

function responseTo(
  { id: requestId, nonce, hmac }: ApprovalCard,
  choice: ApprovalChoice,
  rememberPattern: string | undefined,
  extras: ApprovalAnswerExtras,
): ApprovalResponse {
  const { egressScope, browserSiteChoice, userOwnedSurfaceChoice } = extras;
  return {
    requestId,
    choice,
    ...(rememberPattern !== undefined && { rememberPattern }),
    nonce,
    hmac,
    ...(egressScope && { egressScope }),
    ...(browserSiteChoice && { browserSiteChoice }),
    ...(userOwnedSurfaceChoice && { userOwnedSurfaceChoice }),
    ...('elicitationContent' in extras && { elicitationContent: extras.elicitationContent }),
  } as ApprovalResponse;
}

export function useApproval() {
  const approvals = useWindowService('approvals');
  const queue = useSyncExternalStore(approvals.subscribe, approvals.getSnapshot);
  const proposal = useSyncExternalStore(approvals.subscribe, approvals.getProposal);
  return { queue, proposal, decide: approvals.decide, dropSettled: approvals.dropSettled, claims: approvals.claims };
}

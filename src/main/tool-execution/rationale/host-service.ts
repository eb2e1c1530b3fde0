/*
 * Decides for each request whether its calls may be justified, and answers with null or with a
 * runtime that puts off its work until the first candidate arrives. That candidate opens the
 * shared records, loads the coordinator module and builds the coordinator to which the runtime
 * forwards from then on. One AbortController per session ties the runtimes to it: closing the
 * session aborts the signal that coordinators receive as `left`. After shutdown the factories
 * answer null.
 */
import { errorMessageOf } from '../../../shared/error-message.ts';
import type { RationaleCoordinatorPort, RationaleCoordinatorRequest } from '../../conversation/rationale-ports.ts';
import { createLogger } from '../../logging/logger.ts';
import type { RequestAnchor } from './contracts/records.ts';
import { leavesTimeToJustify } from './contracts/request-anchor.ts';
import type { CoordinatorNeeds, RationaleCoordinator } from './coordinator.ts';
import type { RationaleRuntime } from './rationale-candidate.ts';

// The one owner of all justified calls of the host. Few turns have any, so their records are only opened for the first.

const log = createLogger('rationale');

/** What the calls of all conversations share. */
export type JustificationRecords = Pick<CoordinatorNeeds, 'tickets' | 'anchorRounds' | 'invocations' | 'audit'>;

interface OpenedRecords extends JustificationRecords {
  readonly Coordinator: typeof RationaleCoordinator;
}

interface Conversation extends Pick<CoordinatorNeeds, 'getPolicySnapshot'> {
  readonly isSessionCurrent: (sessionId: string) => boolean;
}

export interface RationaleHostNeeds extends Pick<
  CoordinatorNeeds,
  'scopeReviewer' | 'approvalGate' | 'getRegistryGeneration' | 'getSandboxGeneration'
> {
  readonly openRecords: () => Promise<JustificationRecords>;
}

export class RationaleHostService {
  readonly #needs: RationaleHostNeeds;
  /** Of each conversation that has had a coordinator. */
  readonly #sessions = new Map<string, AbortController>();
  #opening: Promise<OpenedRecords> | undefined;
  #records: OpenedRecords | undefined;
  #hasEnded = false;

  constructor(needs: RationaleHostNeeds) {
    this.#needs = needs;
  }

  createCoordinatorFactory =
    (conversation: Conversation) =>
    async (request: RationaleCoordinatorRequest): Promise<RationaleCoordinatorPort | null> => {
      const { sessionId, rationaleProvenance } = request;
      const { startedFromUserKeyboard, taint } = rationaleProvenance;
      const anchor = request.requestAnchor as RequestAnchor;
      // All conditions must hold, and after shutdown the first one already settles the answer.
      // Whether the session is current is also passed on to the coordinator as a function, since
      // that can change between this answer and a later candidate.
      const mayJustify =
        !this.#hasEnded &&
        startedFromUserKeyboard &&
        taint === 'none' &&
        leavesTimeToJustify(anchor) &&
        anchor.sessionId === sessionId &&
        conversation.isSessionCurrent(sessionId);
      return mayJustify ? this.#coordinate(request, conversation) : null;
    };

  /** From here on nothing starts that the conversation was allowed. */
  closeSession(sessionId: string): void {
    this.#sessions.get(sessionId)?.abort();
    this.#sessions.delete(sessionId);
    this.#records?.anchorRounds.closeSession(sessionId);
    this.#records?.tickets.closeSession(sessionId);
  }

  shutdown(): void {
    this.#hasEnded = true;
    // A session that fails to close is logged and the loop goes on, so the others are still
    // aborted. `closeSession` deletes the key being visited, which a Map allows during iteration.
    for (const sessionId of this.#sessions.keys()) {
      try {
        this.closeSession(sessionId);
      } catch (error) {
        log.warn('the justified calls of a conversation were not closed: %s', errorMessageOf(error));
      }
    }
  }

  /** Opened once. What failed may work the next time: a keyring can be unlocked. */
  open(): Promise<OpenedRecords> {
    // Callers that arrive while the opening runs share one promise. If it fails they all get the
    // error, and the field is cleared so that the next call does not meet the stored rejection.
    this.#opening ??= this.#open().catch((error: unknown) => {
      this.#opening = undefined;
      throw error;
    });
    return this.#opening;
  }

  async #open(): Promise<OpenedRecords> {
    const [records, { RationaleCoordinator: Coordinator }] = await Promise.all([
      this.#needs.openRecords(),
      import('./coordinator.ts'),
    ]);
    this.#records = { ...records, Coordinator };
    return this.#records;
  }

  #coordinate(request: RationaleCoordinatorRequest, { getPolicySnapshot, isSessionCurrent }: Conversation) {
    const { sessionId, requestAnchor, rationaleProvenance } = request;
    // Runtimes of one session share its controller, so one abort reaches them all. After
    // `closeSession` the next request gets a fresh controller, while older runtimes keep the
    // aborted signal.
    const session = this.#sessions.get(sessionId) ?? new AbortController();
    this.#sessions.set(sessionId, session);
    const { signal: left } = session;
    let coordinator: RationaleCoordinator | undefined;
    const runtime: RationaleRuntime = {
      requestAnchor: requestAnchor as RequestAnchor,
      rationaleProvenance,
      materializeRationaleControl: async (candidate) => {
        if (!coordinator) {
          const { Coordinator, ...records } = await this.open();
          // Two candidates can both be waiting for `open`. The conditional assignment makes the
          // second use the coordinator that the first has built.
          coordinator ??= new Coordinator(request, {
            ...this.#needs,
            ...records,
            getPolicySnapshot,
            left,
            isSessionCurrent: () => isSessionCurrent(sessionId),
          });
        }
        return coordinator.materializeRationaleControl(candidate);
      },
      handleRationaleRoundResult: async (round) => coordinator?.handleRationaleRoundResult(round) ?? null,
      promptForApproval: async (ticketId, options) => coordinator?.promptForApproval(ticketId, options) ?? null,
      createSealedResume: async (allowed) => coordinator?.createSealedResume(allowed) ?? null,
      abort: (ticketId) => coordinator?.abort(ticketId),
      // A getter, because the coordinator appears later than this object: a plain value would stay
      // undefined.
      get resumes() {
        return coordinator?.resumes;
      },
    };
    return runtime;
  }
}

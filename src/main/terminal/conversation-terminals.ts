// A conversation can have one terminal of its own, in which its agent types. It is made when it is first needed, and ends
// with the conversation or its window.
import { randomBytes } from 'node:crypto';
import { terminalLaneKey, type TerminalSessionInfo, type TerminalSessionRef } from '../../shared/terminal-session.ts';
import type { ApprovalSurfaceOperation } from '../permissions/approval/approval-surfaces.ts';
import type { PromptState } from './block-tracker.ts';
import type { TerminalManager } from './terminal-manager.ts';
import type { TerminalRecord } from './terminal-record.ts';
import { FRESH_PROMPT_WINDOW_MS } from './type-command.ts';
import { raceSignal, settled } from './waits.ts';

const MAX_CONVERSATION_TERMINALS = 16;
/**
 * Prompt states that count as not yet ready for typing. openConversationTerminal waits until the
 * shell has left all three of them.
 */
const STARTING: readonly PromptState[] = ['shell-starting', 'no-shell-integration', 'between-prompts'];

interface ConversationTerminal {
  readonly tabId: string;
  readonly ownerWindowId: number;
  readonly initialCwd?: string;
}

interface ConversationTerminalNeeds {
  readonly manager: TerminalManager;
  readonly isContained: (record: TerminalRecord) => boolean;
  /** Questions about the terminal's connections appear where its conversation is shown. */
  readonly updateApprovalSurface: (operation: ApprovalSurfaceOperation) => void;
}

export class ConversationTerminals {
  readonly #needs: ConversationTerminalNeeds;
  /**
   * Keyed by the conversation's session id. The stored object also serves as a token: a terminal
   * that was removed and made again is another object, so comparing with === after an await tells
   * whether the entry is still the one the work began with.
   */
  readonly #terminals = new Map<string, ConversationTerminal>();
  /**
   * Ends still pending for terminals that were already taken out of #terminals. It is a map of its
   * own because a conversation can get a new terminal while its old one is still ending.
   */
  readonly #ending = new Map<string, Set<Promise<unknown>>>();
  // Ids of terminals carry the scope of who made them: a page's is its own, and this is ours.
  readonly #scope = randomBytes(4).toString('hex');
  /**
   * Only ever raised, so a tab id is not used twice: if the first terminal is removed, the next
   * one still gets the suffix "-2".
   */
  #count = 0;

  constructor(needs: ConversationTerminalNeeds) {
    this.#needs = needs;
  }

  /** The terminal in which the conversation's agent may type right now. */
  containedRecord(ref: TerminalSessionRef, windowId: number): TerminalRecord | undefined {
    // Only the agent lane qualifies, and confinement is asked again at each call, so a record that
    // was accepted once can be refused later.
    const record = ref.lane === 'agent' ? this.#needs.manager.liveRecord(ref, windowId) : undefined;
    return record && this.#needs.isContained(record) ? record : undefined;
  }

  conversationTerminalRef(sessionId: string, windowId: number): TerminalSessionRef | undefined {
    const tabId = this.#terminals.get(sessionId)?.tabId;
    return tabId === undefined ? undefined : this.#needs.manager.recordOfTab({ tabId, lane: 'agent' }, windowId)?.ref;
  }

  /**
   * Finds or registers the conversation's terminal, reuses its running session or spawns one, then
   * waits for the shell to leave its starting states. Since the entry can be removed or the record
   * replaced during each await, both are checked again before the info is handed out. The cwd
   * counts only when the terminal is first made; later calls keep the first one.
   */
  async openConversationTerminal(
    sessionId: string,
    windowId: number,
    cwd?: string,
    signal?: AbortSignal,
  ): Promise<TerminalSessionInfo> {
    signal?.throwIfAborted();
    if (!sessionId) throw new Error('conversation session id is required');
    const terminal = this.#terminals.get(sessionId) ?? this.#create(sessionId, windowId, cwd);
    if (terminal.ownerWindowId !== windowId) throw new Error('conversation terminal belongs to another window');
    const isCurrent = () => this.#terminals.get(sessionId) === terminal;
    const session = this.#runningSession(terminal) ?? (await this.#spawn(sessionId, terminal, signal));
    if (!isCurrent()) throw new Error('conversation terminal was released during initialization');
    const record = this.containedRecord(session, windowId);
    if (!record) throw new Error('agent terminal is no longer contained');
    const hasStarted = () => !STARTING.includes(record.blocks.promptState());
    // Waits on block changes for at most FRESH_PROMPT_WINDOW_MS. The signal is looked at again
    // afterwards, so a caller that gave up gets its abort and no session.
    await settled((listener) => record.blocks.subscribe(listener), hasStarted, FRESH_PROMPT_WINDOW_MS, signal);
    signal?.throwIfAborted();
    // Compares the record itself and not just its presence: a restart in the same tab would give
    // another record, and the wait above was for the old one's prompt.
    if (!isCurrent() || this.containedRecord(session, windowId) !== record) {
      throw new Error('conversation terminal changed during initialization');
    }
    return record.info;
  }

  #create(sessionId: string, ownerWindowId: number, cwd: string | undefined): ConversationTerminal {
    // Counted over all windows and checked before anything is registered, so a refused request
    // leaves neither an entry nor a tab behind.
    if (this.#terminals.size >= MAX_CONVERSATION_TERMINALS) throw new Error('too many conversation terminals');
    this.#count += 1;
    const tabId = `terminal:${this.#scope}-${this.#count}`;
    const terminal = { tabId, ownerWindowId, ...(cwd !== undefined && { initialCwd: cwd }) };
    this.#terminals.set(sessionId, terminal);
    this.#needs.manager.addConversationTab(tabId, { ...terminal, sessionId });
    this.#needs.updateApprovalSurface({ kind: 'bind-terminal-session', tabId, sessionId });
    return terminal;
  }

  #runningSession({ tabId, ownerWindowId }: ConversationTerminal): TerminalSessionInfo | undefined {
    const record = this.#needs.manager.recordOfTab({ tabId, lane: 'agent' }, ownerWindowId);
    // A session that is closing or has exited counts as none, which lets the caller spawn a new
    // one in the same tab.
    if (!record || record.closing || record.exited) return undefined;
    // Throws instead of answering undefined, because undefined would make the caller spawn another
    // session beside one that still runs.
    if (!this.#needs.isContained(record)) throw new Error('conversation terminal confinement changed');
    return record.info;
  }

  async #spawn(
    sessionId: string,
    terminal: ConversationTerminal,
    signal: AbortSignal | undefined,
  ): Promise<TerminalSessionInfo> {
    const { tabId, ownerWindowId, initialCwd } = terminal;
    const { manager } = this.#needs;
    const request = { tabId, lane: 'agent', ownerWindowId, ...(initialCwd && { cwd: initialCwd }) } as const;
    // The start goes on when the caller gives up: the next one finds the terminal ready.
    const result = manager.spawnTerminal(request).then((answer) => {
      // This runs on the start itself and not on the raced promise below, so a failed start is
      // tidied up even after its caller has gone. The entry goes only if the lane is unused and
      // the entry is still this terminal; otherwise a late failure would remove a successor.
      const isUnused = manager.isUnused(terminalLaneKey(request));
      if (!answer.ok && isUnused && this.#terminals.get(sessionId) === terminal) this.#remove(sessionId, terminal);
      return answer;
    });
    const answer = await raceSignal(result, signal);
    if (!answer.ok) throw new Error(answer.message);
    return answer.session;
  }

  #remove(sessionId: string, { tabId }: ConversationTerminal): void {
    this.#terminals.delete(sessionId);
    // Adds to the set of an earlier removal if one is pending, so that whenEnded covers both
    // terminals. The set is stored only once there is an end to wait for.
    const ends = this.#ending.get(sessionId) ?? new Set();
    for (const end of this.#needs.manager.removeConversationTab(tabId)) {
      this.#ending.set(sessionId, ends.add(end));
      void end.finally(() => {
        ends.delete(end);
        if (ends.size === 0 && this.#ending.get(sessionId) === ends) this.#ending.delete(sessionId);
      });
    }
    this.#needs.updateApprovalSurface({ kind: 'release-terminal', tabId });
  }

  endConversationTerminals(isEnded: (sessionId: string) => boolean): void {
    // Walks a copy, since #remove deletes from the map while the loop runs.
    for (const [sessionId, terminal] of [...this.#terminals]) {
      if (isEnded(sessionId)) this.#remove(sessionId, terminal);
    }
  }

  releaseWindow(windowId: number): void {
    for (const [sessionId, terminal] of [...this.#terminals]) {
      if (terminal.ownerWindowId === windowId) this.#remove(sessionId, terminal);
    }
  }

  /** Settles when nothing of the conversation's terminals runs any more. */
  async whenEnded(sessionId: string): Promise<void> {
    // Takes the ends pending at the moment of the call; with none it settles at once. A failed end
    // counts as ended and does not reject.
    await Promise.allSettled([...(this.#ending.get(sessionId) ?? [])]);
  }
}

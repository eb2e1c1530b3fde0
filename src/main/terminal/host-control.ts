// Who may type into a terminal of the user: nobody in particular, one command of an agent that the user approved, or the
// user who has taken the terminal back. What the agent's command wrote is kept for the agent to read.
import { Emitter } from '../../shared/event.ts';
import type { AgentInput, TerminalControlState } from '../../shared/terminal-session.ts';

/**
 * The oldest goes first: once a ninth command is typed, asking for the first one's disclosure
 * gives undefined.
 */
const MAX_DISCLOSURES = 8;
const MAX_DISCLOSED_CHARS = 98_304;

export type RevocationReason = 'closed' | 'turn-ended' | 'user-input' | 'take-over' | 'stop' | 'binding';

/** What the command of an agent did in a terminal of the user. */
export interface HostDisclosure {
  readonly requestingSessionId: string;
  readonly turnId: string;
  readonly command: string;
  readonly cwd: string;
  readonly blockId: number;
  state: 'running' | 'done' | 'interrupted';
  exitCode: number | null;
  output: string;
  truncated: boolean;
  interruption?: RevocationReason | 'command-mismatch';
}

/** An agent's hold on the terminal. Its signal ends whatever was begun under it. */
export interface AgentLease {
  /**
   * The control's generation when the lease was given; holds compares the two.
   */
  readonly generation: number;
  readonly requestingSessionId: string;
  readonly turnId: string;
  readonly command: string;
  readonly cwd: string;
  readonly abort: AbortController;
  readonly signal: AbortSignal;
  disclosure?: HostDisclosure;
  /**
   * Ends the feeding of output; true first passes on what is still held back. It is removed once
   * the lease ends, so it is not kept beyond its use.
   */
  detach?: (flush: boolean) => void;
}

export type ControlRefusal<R extends string> = { readonly ok: false; readonly reason: R; readonly message: string };
export type Admission =
  | { readonly ok: true; readonly lease: AgentLease }
  | ControlRefusal<'agent-running' | 'taken-over'>;
export type HandBack = { readonly ok: true } | ControlRefusal<'not-taken-over' | 'prompt-not-ready'>;

/**
 * A small state machine. admit moves it from available to agent; complete and abandon lead back to
 * available, mismatch to taken-over, and revoke to either, depending on the reason. From
 * taken-over, handBack or a closed terminal leads back to available. A lease exists exactly while
 * the mode is agent.
 */
export class HostTerminalControl {
  readonly agentInput: AgentInput;
  readonly #changed = new Emitter<TerminalControlState>();
  #mode: TerminalControlState['mode'] = 'available';
  /**
   * Raised at each change of hands and never lowered, so a number noted earlier shows whether the
   * terminal is still as it was. Admitting a first command gives 1, completing it gives 2.
   */
  #generation = 0;
  #lease: AgentLease | undefined;
  #disclosures: readonly HostDisclosure[] = [];

  constructor(agentInput: AgentInput) {
    this.agentInput = agentInput;
  }

  readonly onChange = this.#changed.event;

  state(): TerminalControlState {
    const { agentInput } = this;
    const state: TerminalControlState = { mode: this.#mode, generation: this.#generation, agentInput };
    if (!this.#lease) return state;
    // Here typed is false between admission and beginDisclosure, while the command is approved but
    // not yet entered.
    return { ...state, command: this.#lease.command, typed: this.#lease.disclosure !== undefined };
  }

  admit(requestingSessionId: string, turnId: string, command: string, cwd: string): Admission {
    if (this.#mode === 'agent') {
      const message = 'another approved agent command still holds this terminal';
      return { ok: false, reason: 'agent-running', message };
    }
    if (this.#mode === 'taken-over') {
      const message = 'the user took over this terminal; they must hand it back before the agent can type again';
      return { ok: false, reason: 'taken-over', message };
    }
    this.#generation += 1;
    const abort = new AbortController();
    const generation = this.#generation;
    const lease = {
      generation,
      requestingSessionId,
      turnId,
      command: command.trim(),
      cwd,
      abort,
      signal: abort.signal,
    };
    this.#lease = lease;
    this.#mode = 'agent';
    this.#notify();
    return { ok: true, lease };
  }

  leaseSession = (): string | undefined => this.#lease?.requestingSessionId;
  typedBlock = (): number | undefined => this.#lease?.disclosure?.blockId;

  /**
   * Compares the object itself, so neither a copy nor the lease of an earlier command passes, even
   * for the same command text.
   */
  holds = (lease: AgentLease): boolean =>
    this.#lease === lease && lease.generation === this.#generation && this.#mode === 'agent';

  /** Right before Enter. `attach` gets where the output goes, and answers how to end that. */
  beginDisclosure(
    lease: AgentLease,
    blockId: number,
    attach: (sink: (text: string) => void) => (flush: boolean) => void,
  ): void {
    if (!this.holds(lease) || lease.disclosure) {
      throw new Error('Host terminal disclosure requires the live lease before Enter.');
    }
    const { requestingSessionId, turnId, command, cwd } = lease;
    const disclosure: HostDisclosure = {
      ...{ requestingSessionId, turnId, command, cwd, blockId },
      ...{ state: 'running', exitCode: null, output: '', truncated: false },
    };
    // Set before attach is called, so output that arrives during that call already belongs to a
    // lease marked as typed.
    lease.disclosure = disclosure;
    this.#disclosures = [...this.#disclosures, disclosure].slice(-MAX_DISCLOSURES);
    lease.detach = attach((text) => {
      // Output that comes after the lease has ended or the state has changed is dropped, so a
      // finished disclosure no longer grows.
      if (this.#lease !== lease || disclosure.state !== 'running') return;
      const output = disclosure.output + text;
      // Stays true once set, even though the stored text is back within the limit. With 98,000
      // characters kept and 500 new ones, the first 196 are cut.
      disclosure.truncated ||= output.length > MAX_DISCLOSED_CHARS;
      disclosure.output = output.slice(-MAX_DISCLOSED_CHARS);
    });
    this.#notify();
  }

  complete(lease: AgentLease, exitCode: number | null): void {
    const { disclosure } = lease;
    if (!this.holds(lease) || !disclosure) return;
    // Must come before the state changes: the sink accepts text only while the disclosure is
    // running and the lease is live, so a later flush would lose the last output.
    lease.detach?.(true);
    disclosure.state = 'done';
    disclosure.exitCode = exitCode;
    this.#end(lease, 'available');
  }

  /** The shell ran something else than what was approved. */
  mismatch(lease: AgentLease): void {
    if (!this.holds(lease)) return;
    this.#interrupt(lease, 'command-mismatch');
    this.#end(lease, 'taken-over');
  }

  /** Nothing was entered. */
  abandon(lease: AgentLease): void {
    // Once a disclosure exists the command may have been entered, so the lease can then end only
    // by complete, mismatch or revoke.
    if (this.holds(lease) && !lease.disclosure) this.#end(lease, 'available');
  }

  endTurn(lease: AgentLease): void {
    // The check keeps the end of an old turn from revoking the lease of a newer command.
    if (this.holds(lease)) this.revoke('turn-ended');
  }

  // Also without an agent at work the generation is raised: a command that waits for the user's approval was prepared
  // for the terminal as it was before.
  revoke(reason: RevocationReason): AgentLease | undefined {
    const lease = this.#lease;
    if (lease) {
      this.#interrupt(lease, reason);
      // A closed terminal or a finished turn leaves nobody in charge. The other reasons mean that
      // the agent must wait for handBack.
      this.#end(lease, reason === 'closed' || reason === 'turn-ended' ? 'available' : 'taken-over');
      return lease;
    }
    // Without a lease, the end of a turn changes nothing, and closing matters only if the terminal
    // was taken over. The remaining reasons raise the generation but leave the mode as it is.
    if (reason === 'turn-ended' || (reason === 'closed' && this.#mode === 'available')) return undefined;
    if (reason === 'closed') this.#mode = 'available';
    this.#generation += 1;
    if (reason !== 'user-input') this.#notify(); // it would be told at each key
    return undefined;
  }

  handBack(isPromptIdle: boolean): HandBack {
    if (this.#mode !== 'taken-over') {
      return { ok: false, reason: 'not-taken-over', message: 'the terminal is not taken over' };
    }
    // Refused before anything changes, so the user can clear the line and try again.
    if (!isPromptIdle) {
      const message = 'clear or run the line first; hand back needs an empty prompt';
      return { ok: false, reason: 'prompt-not-ready', message };
    }
    this.#mode = 'available';
    this.#generation += 1;
    this.#notify();
    return { ok: true };
  }

  disclosure(sessionId: string, turnId: string, blockId: number): HostDisclosure | undefined {
    const found = this.#disclosures.find(
      (kept) => kept.blockId === blockId && kept.requestingSessionId === sessionId && kept.turnId === turnId,
    );
    // A shallow copy, because the kept object goes on changing while the command runs. The caller
    // gets it as it stands now.
    return found && { ...found };
  }

  #interrupt(lease: AgentLease, reason: RevocationReason | 'command-mismatch'): void {
    lease.detach?.(false);
    delete lease.detach;
    const { disclosure } = lease;
    // Leaves a lease without a disclosure, or one whose disclosure is already settled, as it is.
    if (disclosure?.state !== 'running') return;
    disclosure.state = 'interrupted';
    disclosure.interruption = reason;
  }

  #end(lease: AgentLease, mode: TerminalControlState['mode']): void {
    delete lease.detach;
    this.#lease = undefined;
    this.#mode = mode;
    this.#generation += 1;
    // Aborts only after the mode and lease are changed, so whoever listens to the signal already
    // finds that holds is false. Listeners of onChange are told last.
    lease.abort.abort(new Error('host terminal agent lease ended'));
    this.#notify();
  }

  #notify(): void {
    this.#changed.fire(this.state());
  }
}

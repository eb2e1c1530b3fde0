/*
 * Keeps track of the tool call that is at work, in async-local contexts for the turn and for the
 * invocation inside it. Invocations register with their turn so that its end can revoke them, and
 * document changes look up the current identity and report to the sink. An identity counts only
 * while turn and invocation are both active and belong together. The sink and the map of homes are
 * shared by the whole module; without a sink the work still runs, unrecorded.
 */
import { AsyncLocalStorage } from 'node:async_hooks';
import { Emitter } from '../../shared/event.ts';
import { currentInvocationOrigin } from './invocation-origin.ts';

// Which tool call of which turn changed a document or a page. The call's identity follows it through every await, and
// what is revoked or over vouches for nothing any more.
export interface AgentObservationIdentity {
  readonly sessionId: string;
  readonly turnId: string;
  readonly toolUseId: string;
}

export interface ObservationSink {
  finishTurn(sessionId: string, turnId: string): void;
  revokeInvocation(identity: AgentObservationIdentity): void;
  finishInvocation(identity: AgentObservationIdentity): Promise<void> | void;
  openJournal(identity: AgentObservationIdentity, key: string): { finish(): Promise<void> | void };
  /** Answers whom to tell whether the change was made, and still by this call. */
  beforeMutation(
    identity: AgentObservationIdentity,
    target: unknown,
  ): Promise<(succeeded: boolean) => void> | ((succeeded: boolean) => void);
}

interface TurnContext {
  readonly sessionId: string;
  readonly turnId: string;
  active: boolean;
  /**
   * Holds one callback for each invocation still open; an invocation takes its own out when it
   * finishes.
   */
  readonly revocations: Set<() => void>;
}

interface InvocationContext {
  readonly identity: AgentObservationIdentity;
  readonly turn: TurnContext;
  active: boolean;
}

interface TurnIds {
  sessionId: string;
  turnId: string;
}

const turns = new AsyncLocalStorage<TurnContext>();
const invocations = new AsyncLocalStorage<InvocationContext | undefined>();
/**
 * One owner for each key at a time.
 */
const homes = new Map<string, { identity: AgentObservationIdentity; finish: () => Promise<void> | void }>();
const turnStarted = new Emitter<TurnIds>();
const turnEnded = new Emitter<TurnIds>();
let sink: ObservationSink | undefined;

/**
 * An invocation already running keeps the sink it started with for its revoking and finishing; the
 * other functions use the new one from here on.
 */
export function setAgentObservationSink(next: ObservationSink | undefined): void {
  sink = next;
}

type TurnListener = (sessionId: string, turnId: string) => void;

export const onAgentObservationTurnStart = (listener: TurnListener) =>
  turnStarted.event(({ sessionId, turnId }) => listener(sessionId, turnId));

export const onAgentObservationTurnEnd = (listener: TurnListener) =>
  turnEnded.event(({ sessionId, turnId }) => listener(sessionId, turnId));

export async function runWithAgentObservationTurn<T>(
  { sessionId, turnId }: TurnIds,
  run: () => T | Promise<T>,
): Promise<T> {
  const turn: TurnContext = { sessionId, turnId, active: true, revocations: new Set() };
  return turns.run(turn, async () => {
    turnStarted.fire({ sessionId, turnId });
    try {
      return await run();
    } finally {
      // Comes before the revocations, so code that they call already finds no current identity.
      // The inner finally then announces the end of the turn even if the sink throws.
      turn.active = false;
      for (const revoke of turn.revocations) revoke();
      turn.revocations.clear();
      try {
        sink?.finishTurn(sessionId, turnId);
      } finally {
        turnEnded.fire({ sessionId, turnId });
      }
    }
  });
}

/** What the user or an MCP App changes is not the agent's doing. */
const isAgentsOwn = () => {
  const origin = currentInvocationOrigin();
  return origin !== 'ui' && origin !== 'mcp-app';
};

export async function runWithAgentObservationInvocation<T>(
  { sessionId, toolUseId }: { sessionId: string; toolUseId: string },
  run: () => T | Promise<T>,
  homeKey?: string,
  abortSignal?: AbortSignal,
): Promise<T> {
  const turn = turns.getStore();
  // The work runs all the same, but with the invocation cleared. Otherwise it would inherit an
  // outer call's context and be credited to it.
  if (!turn?.active || turn.sessionId !== sessionId || !isAgentsOwn()) return invocations.run(undefined, run);

  // Later checks compare this object by reference, so another object with equal ids does not pass
  // for it.
  const identity = Object.freeze({ sessionId, turnId: turn.turnId, toolUseId });
  const invocation: InvocationContext = { identity, turn, active: true };
  const ownSink = sink;
  // Reports at most once: abort and turn end may both call it, and after the call has finished it
  // does nothing.
  const revoke = () => {
    if (!invocation.active) return;
    invocation.active = false;
    ownSink?.revokeInvocation(identity);
  };
  turn.revocations.add(revoke);
  abortSignal?.addEventListener('abort', revoke, { once: true });
  try {
    return await invocations.run(invocation, () => {
      // A signal that was aborted beforehand fires no event, so the listener alone would miss it.
      // The throw then keeps run from starting, while the cleanup below still happens.
      if (abortSignal?.aborted) revoke();
      abortSignal?.throwIfAborted();
      // Has to happen inside the invocation's context, because registering looks up the current
      // identity there.
      if (homeKey !== undefined) registerAgentObservationHome(homeKey);
      return run();
    });
  } finally {
    // Cleared before the wait, so a turn that ends or a signal that aborts meanwhile does not
    // revoke a finished call.
    invocation.active = false;
    try {
      await ownSink?.finishInvocation(identity);
    } finally {
      turn.revocations.delete(revoke);
      abortSignal?.removeEventListener('abort', revoke);
      for (const [key, home] of homes) if (home.identity === identity) homes.delete(key);
    }
  }
}

export function currentAgentObservationIdentity(): AgentObservationIdentity | undefined {
  if (!isAgentsOwn()) return undefined;
  const invocation = invocations.getStore();
  const turn = turns.getStore();
  // The last comparison matters when a new turn starts inside an older call: the older invocation
  // is still in the store but belongs to another turn.
  return invocation?.active && turn?.active && invocation.turn === turn ? invocation.identity : undefined;
}

export function captureAgentObservationInvocation():
  | { identity: AgentObservationIdentity; isCurrent(): boolean }
  | undefined {
  const identity = currentAgentObservationIdentity();
  const invocation = invocations.getStore();
  if (!identity || !invocation) return undefined;
  // Reads the flags of the captured invocation, so it also works outside that call's async
  // context.
  return { identity, isCurrent: () => invocation.active && invocation.turn.active };
}

/** A home is a place whose changes are kept in a journal of their own while this call works there. */
export function registerAgentObservationHome(key: string): void {
  const identity = currentAgentObservationIdentity();
  // The first call to register a key keeps it; a second one is ignored until the home is drained
  // or its owner finishes.
  if (!identity || !sink || homes.has(key)) return;
  const journal = sink.openJournal(identity, key);
  homes.set(key, { identity, finish: () => journal.finish() });
}

export function drainAgentObservationHome(key: string): void {
  const home = homes.get(key);
  // Removed before finishing, so a second drain finds nothing and the key can be registered anew
  // at once. The async wrapper below also turns a synchronous throw into a rejection, which is
  // swallowed.
  homes.delete(key);
  if (home) void (async () => home.finish())().catch(() => undefined); // it only records
}

export async function observeAgentDocumentMutation<T>(target: unknown, run: () => T | Promise<T>): Promise<T> {
  const identity = currentAgentObservationIdentity();
  if (!identity || !sink) return run();
  // Awaited before the change starts; if it fails, run is not called.
  const complete = await sink.beforeMutation(identity, target);
  let succeeded = false;
  try {
    const result = await run();
    const failed = typeof result === 'object' && result !== null && 'isError' in result && result.isError === true;
    // A result marked isError counts as failed although nothing was thrown. So does a change whose
    // call was revoked while it ran. If run throws, the value stays false and is still reported.
    succeeded = !failed && currentAgentObservationIdentity() === identity;
    return result;
  } finally {
    complete(succeeded);
  }
}

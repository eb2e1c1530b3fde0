import { AsyncLocalStorage } from 'node:async_hooks';

// Typing into the user's own terminal is allowed only in the turn that the user is in, and no saved rule speaks for a
// command that follows outside content. Those who decide read here how the turn stands at that moment.
export interface HostTerminalTurn {
  sessionId: string;
  turnId: string;
}

export interface HostTerminalTurnView extends Readonly<HostTerminalTurn> {
  isCurrent(): boolean;
  externalContentSeen(): boolean;
  otherPrincipalGuidance(): boolean;
  /** A turn that has ended already calls at once. */
  onEnd(listener: () => void): () => void;
}

interface TurnContext {
  turn: HostTerminalTurn;
  active: boolean;
  externalContent: boolean;
  otherPrincipal: boolean;
  endListeners: Set<() => void>;
}

const turns = new AsyncLocalStorage<TurnContext | undefined>();

export async function runWithHostTerminalTurn<T>(
  turn: HostTerminalTurn | undefined,
  run: () => T | Promise<T>,
): Promise<T> {
  if (!turn) return turns.run(undefined, run);
  const context: TurnContext = {
    turn,
    active: true,
    externalContent: false,
    otherPrincipal: false,
    endListeners: new Set(),
  };
  try {
    return await turns.run(context, run);
  } finally {
    context.active = false;
    const listeners = [...context.endListeners];
    context.endListeners.clear();
    for (const listener of listeners) listener();
  }
}

export function currentHostTerminalTurn(sessionId: string): HostTerminalTurnView | undefined {
  const context = turns.getStore();
  if (!context?.active || context.turn.sessionId !== sessionId) return undefined;
  return Object.freeze({
    sessionId,
    turnId: context.turn.turnId,
    isCurrent: () => context.active,
    externalContentSeen: () => context.externalContent,
    otherPrincipalGuidance: () => context.otherPrincipal,
    onEnd(listener: () => void) {
      if (!context.active) {
        listener();
        return () => undefined;
      }
      const entry = () => listener();
      context.endListeners.add(entry);
      return () => void context.endListeners.delete(entry);
    },
  });
}

export function noteToolResultsReturnedToModel(): void {
  const context = turns.getStore();
  if (context?.active) context.externalContent = true;
}

export function noteOtherPrincipalGuidance(): void {
  const context = turns.getStore();
  if (context?.active) context.otherPrincipal = true;
}

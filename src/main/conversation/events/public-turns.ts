import { isRecord } from '../../../shared/is-record.ts';

// The one turn of a conversation that a remote controller started. Only that controller may cancel it, and it ends when
// the controller loses its standing.
export interface PublicTurn {
  turnId: string;
  actorId: string;
  abortController: AbortController;
  /** Whether the actor still holds what let it start the turn. */
  isCurrent: () => boolean;
}

export type PublicTurnCancellation = 'not-active' | 'not-owner' | 'cancel-requested';

export class PublicTurnRegistry {
  #held: PublicTurn | null = null;

  register(turn: PublicTurn): { complete(): void } | null {
    if (this.#held || !isPublicTurn(turn)) return null;
    const held = { ...turn };
    this.#held = held;
    return Object.freeze({
      complete: () => {
        if (this.#held === held) this.#held = null;
      },
    });
  }

  cancelOwned(actorId: string, turnId: string): PublicTurnCancellation {
    if (this.#held?.turnId !== turnId) return 'not-active';
    if (this.#held.actorId !== actorId) return 'not-owner';
    cancel(this.#held, 'remote owner cancelled turn');
    return 'cancel-requested';
  }

  invalidateStale(): void {
    if (this.#held && !isStillCurrent(this.#held)) cancel(this.#held, 'remote paired share revoked');
  }

  hasActiveTurn(turnId: string): boolean {
    return this.#held?.turnId === turnId;
  }
}

export const createPublicTurnRegistry = (): PublicTurnRegistry => new PublicTurnRegistry();

function isPublicTurn(value: unknown): value is PublicTurn {
  const isName = (name: unknown) => typeof name === 'string' && name !== '';
  return (
    isRecord(value) &&
    isName(value.turnId) &&
    isName(value.actorId) &&
    value.abortController instanceof AbortController &&
    typeof value.isCurrent === 'function'
  );
}

// The first reason stays: an abort controller fires once.
const cancel = (turn: PublicTurn, reason: string) => turn.abortController.abort(new Error(reason));

function isStillCurrent(turn: PublicTurn): boolean {
  try {
    return turn.isCurrent() === true;
  } catch {
    return false; // who cannot be checked does not go on
  }
}

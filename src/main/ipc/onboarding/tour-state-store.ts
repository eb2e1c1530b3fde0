/*
 * Keeps the state of the tours in one JSON file. Reads and changes wait in the same queue, since
 * both load the file and may write it; even a first read writes, so that a state is there from
 * then on. A change is given as a function from the old state to the new one, which gets a blank
 * state if none is stored.
 */
import { FIRST_BOOT_SCENARIO_ID, type TourState } from '../../../contract/types/onboarding.ts';
import { isRecord } from '../../../shared/is-record.ts';
import { KeyedQueue } from '../../../shared/keyed-queue.ts';
import { homeNamespace } from '../../home/home-namespace.ts';

const FILE = 'tour-state.json';

/** Which tours the user has been on, or does not want to see again. */
export class TourStateStore {
  readonly #folder = homeNamespace('onboarding');
  /**
   * Belongs to this instance: work started through a second instance would not wait for it.
   */
  readonly #turns = new KeyedQueue();

  /** Whoever knew the application before it had tours has no need of the first one. */
  read({ knowsApplication }: { knowsApplication: boolean }): Promise<TourState> {
    return this.#turns.run(FILE, async () => {
      const stored = await this.#load();
      if (stored) return stored;
      return this.#save({
        completedScenarios: knowsApplication ? [FIRST_BOOT_SCENARIO_ID] : [],
        lastSeenScenario: null,
        dismissedAt: null,
      });
    });
  }

  markCompleted(scenarioId: string): Promise<TourState> {
    return this.#change((state) => ({
      completedScenarios: [...new Set([...doneIn(state), scenarioId])],
      lastSeenScenario: scenarioId,
      dismissedAt: null,
    }));
  }

  markDismissed(scenarioId: string): Promise<TourState> {
    // The id dismissed now is not in the list yet; the next change moves it there. Dismissing "a"
    // and then "b" leaves ["a"] as completed and "b" as last seen.
    return this.#change((state) => ({
      completedScenarios: doneIn(state),
      lastSeenScenario: scenarioId,
      dismissedAt: new Date().toISOString(),
    }));
  }

  #change(change: (state: TourState) => TourState): Promise<TourState> {
    return this.#turns.run(FILE, async () => {
      const fresh = { completedScenarios: [], lastSeenScenario: null, dismissedAt: null };
      return this.#save(change((await this.#load()) ?? fresh));
    });
  }

  async #load(): Promise<TourState | null> {
    const stored = await this.#folder.readJson<unknown>(FILE, null);
    // Null is the fallback given to the read. Content of another wrong shape throws before the
    // save, so it is not overwritten.
    if (stored === null) return null;
    if (!isTourState(stored)) throw new Error(`${FILE} does not hold what it should`);
    return stored;
  }

  async #save(state: TourState): Promise<TourState> {
    await this.#folder.writeJson(FILE, state);
    return state;
  }
}

/** The state remembers one dismissal: an earlier one would be forgotten with the next tour, and that tour begin anew. */
const doneIn = ({ completedScenarios, lastSeenScenario, dismissedAt }: TourState): string[] => [
  ...new Set([...completedScenarios, ...(lastSeenScenario !== null && dismissedAt !== null ? [lastSeenScenario] : [])]),
];

/**
 * Further fields are let through, and dismissedAt has to be a string or null but is not checked to
 * be a date.
 */
const isTourState = (value: unknown): value is TourState =>
  isRecord(value) &&
  Array.isArray(value.completedScenarios) &&
  value.completedScenarios.every((id) => typeof id === 'string') &&
  [value.lastSeenScenario, value.dismissedAt].every((field) => field === null || typeof field === 'string');

/*
 * Keeps one immutable state of open questions, sub-agents and loaded skills, and tells its
 * listeners when it is replaced. watch() joins the pushes of the bridge to that state and also
 * fetches the questions asked earlier; sessions that the given tests do not accept are passed
 * over. Spawn frames go through newSpawn for an unknown id and updatedSpawn for a known one, while
 * stored sub-agents are added without touching live ones. The hook ties one instance to a
 * component and watches again when the api or a test changes.
 */
import { useEffect, useState, useSyncExternalStore } from 'react';
import type { RestoredSubAgent } from '../../../../contract/types/chat.ts';
import type { AgentSpawnFrame, SkillLoadedNotice, SubAgentSuspension } from '../../../../shared/agent-spawn-frame.ts';
import type { AskUserQuestionRequest } from '../../../../shared/ask-user-question.ts';
import { definedFields } from '../../../../shared/defined-fields.ts';
import type { TranscriptEntries } from '../../../../shared/transcript-entries.ts';
import type { AccessibilitySignals } from '../../accessibility/accessibility-signals.ts';

// What reaches a conversation from beside its stream: questions of the agent, its sub-agents, the skills it loaded.
const MAX_SKILLS = 10;

/**
 * Replaced by a new object on a change and never edited in place, so that a comparison by identity
 * finds what changed.
 */
export interface SubAgentSpawn {
  readonly spawnId: string;
  readonly title: string;
  readonly status: string;
  readonly instructions?: string;
  readonly entries: TranscriptEntries;
  readonly toolCallCount: number;
  readonly summary?: string;
  readonly errorMessage?: string;
  /** The call that started it. */
  readonly toolUseId?: string;
  readonly childSessionId?: string;
  readonly parentSessionId?: string;
  readonly suspension?: SubAgentSuspension;
  /**
   * Set for a spawn that came from storage: its status is then a guess from the stored task state,
   * which an activity frame corrects.
   */
  readonly restored?: true;
}

export interface LoadedSkill {
  readonly name: string;
  readonly description: string;
}

/**
 * Takes a handler and answers with the function that ends the subscription.
 */
type Subscribe<T> = (handler: (value: T) => void) => () => void;

/** A bridge without the first of them has none of these pushes. */
export interface AgentEventsApi {
  onAskUserQuestion?: Subscribe<AskUserQuestionRequest>;
  listPendingAskUserQuestions?: () => Promise<unknown>;
  onAskUserQuestionTimeout?: Subscribe<{ requestId: string }>;
  onAgentSpawnEvent?: Subscribe<AgentSpawnFrame>;
  onSkillLoaded?: Subscribe<SkillLoadedNotice>;
}

/**
 * Questions and skills go by drawsSession, sub-agents by the narrower ownsSession: a child's
 * question may show here while the child's own sub-agents do not.
 */
export interface ConversationTests {
  /** The conversation itself. */
  ownsSession: (sessionId: string) => boolean;
  /** The conversation and others whose questions are shown with it; by default the same. */
  drawsSession?: (sessionId: string) => boolean;
}

export interface AgentEventsState {
  readonly askQuestions: readonly AskUserQuestionRequest[];
  readonly subAgentSpawns: readonly SubAgentSpawn[];
  readonly loadedSkills: readonly LoadedSkill[];
}

const EMPTY: AgentEventsState = Object.freeze({ askQuestions: [], subAgentSpawns: [], loadedSkills: [] });

export class ChatAgentEvents {
  readonly #signals: Pick<AccessibilitySignals, 'signal'>;
  readonly #listeners = new Set<() => void>();
  #state = EMPTY;

  constructor(signals: Pick<AccessibilitySignals, 'signal'>) {
    this.#signals = signals;
  }

  readonly subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  };

  /**
   * Returns the same object until #change replaces it, as useSyncExternalStore requires.
   */
  readonly getSnapshot = (): AgentEventsState => this.#state;

  /** Follows the pushes for one conversation until the answer is called. */
  watch(api: AgentEventsApi, { ownsSession, drawsSession = ownsSession }: ConversationTests): () => void {
    if (!api.onAskUserQuestion) return () => {};
    // Pushes that the bridge lacks leave undefined in this list, which the cleanup below skips.
    const stops = [
      api.onAskUserQuestion((question) => {
        if (!drawsSession(question.sessionId)) return;
        // A pushed question is newer than those listed, so it goes to the end. The signal after it
        // is given even when the id was already listed.
        this.#addQuestions([question], 'behind');
        this.#signals.signal('approvalNeeded', `ask:${question.id}`);
      }),
      api.onAskUserQuestionTimeout?.(({ requestId }) => this.dismissAskQuestion(requestId)),
      api.onAgentSpawnEvent?.((frame) => this.#applySpawn(frame, ownsSession)),
      api.onSkillLoaded?.(({ sessionId, name, description }) => {
        if (drawsSession(sessionId)) this.#addSkill({ name, description });
      }),
    ];
    // A promise cannot be called off, so this flag makes an answer that comes after the stop fall
    // away.
    let watching = true;
    // asked before this window listened
    const pending = api.listPendingAskUserQuestions?.();
    pending?.then(
      (questions) => {
        if (!watching || !Array.isArray(questions)) return;
        const drawn = (questions as AskUserQuestionRequest[]).filter(({ sessionId }) => drawsSession(sessionId));
        // These were asked before the pushed ones. With b already pushed and a, b in the answer, b
        // is dropped as a duplicate and the list becomes a, b.
        this.#addQuestions(drawn, 'in-front');
      },
      () => {}, // those that come later are still pushed
    );
    return () => {
      watching = false;
      for (const stop of stops) stop?.();
    };
  }

  readonly dismissAskQuestion = (requestId: string): void => {
    const askQuestions = this.#state.askQuestions.filter(({ id }) => id !== requestId);
    // A filter can only shorten the list, so an equal length means the id was not there and
    // listeners need not be told.
    if (askQuestions.length < this.#state.askQuestions.length) this.#change({ askQuestions });
  };

  readonly restoreSubAgentSpawns = (restored: readonly RestoredSubAgent[]): void => {
    // What was followed live is fuller than what was stored, so a known id keeps its entry and the
    // restored one is dropped.
    const known = new Set(this.#state.subAgentSpawns.map(({ spawnId }) => spawnId));
    const added = restored.filter(({ spawnId }) => !known.has(spawnId)).map(restoredSpawn);
    if (added.length > 0) this.#change({ subAgentSpawns: [...this.#state.subAgentSpawns, ...added] });
  };

  /** Open questions stay: whoever asked them still waits. */
  readonly resetForNewSession = (): void => {
    const { subAgentSpawns, loadedSkills } = this.#state;
    // Nothing is announced when both lists are already empty.
    if (subAgentSpawns.length + loadedSkills.length > 0) this.#change({ subAgentSpawns: [], loadedSkills: [] });
  };

  #addQuestions(questions: readonly AskUserQuestionRequest[], place: 'in-front' | 'behind'): void {
    const listed = this.#state.askQuestions;
    // The id decides: a question that is already listed keeps its place and its content.
    const added = questions.filter(({ id }) => !listed.some((question) => question.id === id));
    if (added.length === 0) return;
    this.#change({ askQuestions: place === 'in-front' ? [...added, ...listed] : [...listed, ...added] });
  }

  #addSkill(skill: LoadedSkill): void {
    // Loading a skill again removes the old entry first, so it moves to the end with its new
    // description. The slice then keeps the last ten: an eleventh name pushes out the oldest.
    const others = this.#state.loadedSkills.filter(({ name }) => name !== skill.name);
    this.#change({ loadedSkills: [...others, skill].slice(-MAX_SKILLS) });
  }

  #applySpawn(frame: AgentSpawnFrame, ownsSession: (sessionId: string) => boolean): void {
    const { parentSessionId, spawnId } = frame;
    if (typeof parentSessionId !== 'string' || parentSessionId === '') {
      console.warn('[qor] agent-spawn frame names no conversation; dropped', spawnId);
      return;
    }
    // Unlike questions, spawns of a child conversation are not taken here.
    if (!ownsSession(parentSessionId)) return;
    const { subAgentSpawns } = this.#state;
    const at = subAgentSpawns.findIndex((spawn) => spawn.spawnId === spawnId);
    // The start frame may have been missed, so whichever frame comes first creates the entry.
    if (at === -1) {
      this.#change({ subAgentSpawns: [...subAgentSpawns, newSpawn(frame)] });
      return;
    }
    const next = updatedSpawn(subAgentSpawns[at]!, frame);
    // updatedSpawn returns the same object when the frame changes nothing, and listeners then stay
    // quiet. Otherwise with() copies the array, since the old one belongs to an earlier snapshot.
    if (next !== subAgentSpawns[at]) this.#change({ subAgentSpawns: subAgentSpawns.with(at, next) });
  }

  #change(part: Partial<AgentEventsState>): void {
    this.#state = { ...this.#state, ...part };
    // Goes through a copy, so a listener that subscribes or leaves during the round does not alter
    // who is called in it.
    for (const listener of [...this.#listeners]) listener();
  }
}

const UNTITLED = '(sub-agent)';

function newSpawn(frame: AgentSpawnFrame): SubAgentSpawn {
  const { type, spawnId, title, instructions, toolUseId, childSessionId, parentSessionId } = frame;
  // An empty title counts as none. The title is settled here, as updatedSpawn takes none from
  // later frames.
  const identity = { spawnId, title: title || UNTITLED, instructions, toolUseId, childSessionId, parentSessionId };
  if (type === 'start')
    return definedFields({ ...identity, status: 'running', entries: [], toolCallCount: 0 }) as SubAgentSpawn;
  // Fills in what earlier frames would have told. The status of the frame counts for "done" alone:
  // an error frame with the message "no key" gives status error, no entries and 0 calls, and an
  // activity frame gives running.
  const { status = 'done', entries = [], toolCallCount = 0, summary, message: errorMessage, suspension } = frame;
  return definedFields({
    ...identity,
    status: type === 'done' ? status : type === 'error' ? 'error' : 'running',
    entries,
    toolCallCount,
    summary,
    errorMessage,
    suspension,
  }) as SubAgentSpawn;
}

/**
 * Answers the same object for a frame that changes nothing, which the caller relies on to stay
 * quiet.
 */
function updatedSpawn(spawn: SubAgentSpawn, frame: AgentSpawnFrame): SubAgentSpawn {
  const { entries, toolCallCount, instructions, childSessionId, suspension } = frame;
  const given = definedFields({ entries, instructions, childSessionId });
  switch (frame.type) {
    case 'activity': {
      // Without the restored mark the status stays as it is, so an activity frame that arrives
      // after the end does not set the spawn running again.
      const status = spawn.restored ? 'running' : spawn.status; // it was at work after all
      return { ...spawn, status, ...given, ...definedFields({ toolCallCount }) } as SubAgentSpawn;
    }
    case 'done': {
      // The outcome is taken from this frame alone: no status means done, and an earlier summary
      // is not carried over.
      const outcome = { status: frame.status ?? 'done', summary: frame.summary };
      return definedFields({
        ...spawn,
        ...outcome,
        ...given,
        ...definedFields({ toolCallCount, suspension }),
      }) as SubAgentSpawn;
    }
    case 'error':
      // The call count is left out of what is taken here, so the last one known stays.
      return definedFields({ ...spawn, status: 'error', errorMessage: frame.message, ...given }) as SubAgentSpawn;
    default:
      return spawn;
  }
}

function restoredSpawn({ spawnId, title, taskState, childSessionId, toolUseId }: RestoredSubAgent): SubAgentSpawn {
  return definedFields({
    spawnId,
    title: title || UNTITLED,
    status: restoredStatus(taskState),
    restored: true,
    entries: [],
    toolCallCount: 0,
    childSessionId,
    toolUseId,
  }) as SubAgentSpawn;
}

/** A child that was at work when it was stored rarely is now; one that is says so with its next frame. */
function restoredStatus(taskState: string | undefined): string {
  switch (taskState) {
    case 'TASK_STATE_INPUT_REQUIRED':
    case 'TASK_STATE_AUTH_REQUIRED':
      return 'waiting';
    case 'TASK_STATE_FAILED':
    case 'TASK_STATE_REJECTED':
      return 'error';
    case 'TASK_STATE_CANCELED':
    case 'TASK_STATE_SUBMITTED':
    case 'TASK_STATE_WORKING':
      return 'interrupted';
    // An absent state, or one not named above, counts as done.
    default:
      return 'done';
  }
}

/** The tests decide what is followed: keep the same functions as long as the conversation is the same. */
export function useChatAgentEvents(
  api: AgentEventsApi,
  signals: Pick<AccessibilitySignals, 'signal'>,
  { ownsSession, drawsSession }: ConversationTests,
) {
  // Made once per component: signals given on a later render are not taken up.
  const [events] = useState(() => new ChatAgentEvents(signals));
  // A change of api or tests ends the old watch before the new one starts; the state gathered so
  // far stays until it is reset.
  useEffect(
    () => events.watch(api, { ownsSession, ...(drawsSession && { drawsSession }) }),
    [events, api, ownsSession, drawsSession],
  );
  const state = useSyncExternalStore(events.subscribe, events.getSnapshot);
  const { restoreSubAgentSpawns, dismissAskQuestion, resetForNewSession } = events;
  return { ...state, restoreSubAgentSpawns, dismissAskQuestion, resetForNewSession };
}

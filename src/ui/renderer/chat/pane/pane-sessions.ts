import type { ChatGroupSurface } from '../../../../bridge/globals.ts';
import type { ChatHistory, ConversationForDisplay } from '../../../../contract/types/chat.ts';
import { historyToEntries } from '../../../../shared/chat-stream-state.ts';
import { errorMessageOf } from '../../../../shared/error-message.ts';
import { Emitter } from '../../../../shared/event.ts';
import { projectRootEquals } from '../../../../shared/project-names.ts';
import type { ChatController } from '../state/chat-controller.ts';
import type { ChatProject } from '../state/chat-group-state.ts';

// Which conversation a pane shows. The main process holds one for each pane, and every message goes there: whatever
// changes it, the pane shows what is loaded now, or says that it does not know and sends nothing.
export interface PaneSession {
  /** Empty until the first conversation is known. */
  readonly currentSessionId: string;
  readonly currentSessionKind: string;
  readonly currentSessionTitle: string | undefined;
  readonly currentSessionProject: ChatProject;
  /** The length of the summary that stands for the beginning of the conversation. */
  readonly preambleChars: number;
  readonly status: 'changing' | 'shown' | 'unknown';
}

type SessionSurface = Pick<
  ChatGroupSurface,
  'chatGetHistory' | 'chatSessionHistory' | 'chatSessionResume' | 'chatMainActiveState' | 'chatNew' | 'chatFork'
>;

export interface PaneSessionsNeeds {
  surface: SessionSurface;
  chat: Pick<
    ChatController,
    | 'getSnapshot'
    | 'applyInitialSession'
    | 'joinTurn'
    | 'applyLoadedSession'
    | 'putHistoryAboveLatestTurn'
    | 'resetForNewSession'
    | 'restoreSubAgentSpawns'
  >;
  onSessionsChanged: () => void;
  /** Brings the pane forward that holds the conversation already. */
  focusSessionHolder: (chatGroupId: string) => boolean;
  /** Whether the first load may go back to the conversation that the window showed last. */
  resumeWindowActiveSession: boolean;
  /** Where the pane begins a conversation when it has none. */
  freshProject: () => ChatProject | undefined;
  onChatNewRefused: (error: string) => void;
}

type IsCurrent = () => boolean;
type Conversation = ConversationForDisplay &
  Pick<ChatHistory, 'sessionId' | 'runningTurn'> & { preambleChars?: number };

export class PaneSessions {
  readonly #needs: PaneSessionsNeeds;
  readonly #changed = new Emitter<void>();
  #session: PaneSession = {
    currentSessionId: '',
    currentSessionKind: 'main',
    currentSessionTitle: undefined,
    currentSessionProject: {},
    preambleChars: 0,
    status: 'changing',
  };
  #generation = 0;
  #running: Promise<unknown> = Promise.resolve();
  /** The main process may have another conversation loaded than the one on screen. */
  #hasMoved = true;

  readonly subscribe = this.#changed.event;
  readonly getSnapshot = (): PaneSession => this.#session;

  constructor(needs: PaneSessionsNeeds) {
    this.#needs = needs;
  }

  /** Shows the first conversation. The answer ends the pane's interest in any. */
  start = (): (() => void) => {
    void this.#change((isCurrent) => this.#loadFirst(isCurrent), undefined);
    return () => void (this.#generation += 1);
  };

  handleLoadSession = async (sessionId: string): Promise<boolean> => {
    const { surface, focusSessionHolder } = this.#needs;
    const isOpen = await this.#change(async (isCurrent) => {
      const holder = await this.#resume(sessionId);
      if (!isCurrent()) return false;
      if (holder !== undefined) return holder !== null && focusSessionHolder(holder);
      const history = await surface.chatSessionHistory(sessionId);
      if (isCurrent() && history.ok) this.#show({ ...history, sessionId });
      return false;
    }, false);
    return isOpen || this.#isShown(sessionId);
  };

  /** Goes on in a copy of the conversation that ends with this message. */
  handleFork = (messageId: string): Promise<{ ok: boolean; error?: string | undefined }> =>
    this.#change<{ ok: boolean; error?: string | undefined }>(
      async (isCurrent) => {
        const answer = await this.#leave(() => this.#needs.surface.chatFork(messageId));
        if (!answer.ok) return { ok: false, error: answer.error };
        await this.#showLoaded(isCurrent);
        this.#needs.onSessionsChanged();
        return { ok: true };
      },
      { ok: false },
      '[useSessions] fork failed',
    );

  startNew = (project?: ChatProject): Promise<boolean> =>
    this.#change(async (isCurrent) => {
      if (!(await this.#begin(project))) return false;
      await this.#showLoaded(isCurrent);
      this.#needs.onSessionsChanged();
      return isCurrent() && !this.#hasMoved;
    }, false);

  /** Reads the loaded conversation again and shows it. */
  refreshSessionId = async (): Promise<string | undefined> => {
    this.#hasMoved = true;
    await this.#change(async () => {}, undefined);
    return this.#session.status === 'shown' ? this.#session.currentSessionId : undefined;
  };

  /** After a turn that may have changed the conversation: what it wrote stays on screen. */
  followTurn = (): Promise<void> =>
    this.#change(async (isCurrent) => {
      this.#hasMoved = true;
      const loaded = await this.#needs.surface.chatGetHistory();
      if (!isCurrent()) return;
      if (loaded.sessionId !== this.#session.currentSessionId) this.#show(loaded, 'above');
      this.#hasMoved = false;
    }, undefined);

  async #loadFirst(isCurrent: IsCurrent): Promise<void> {
    const { surface, resumeWindowActiveSession, freshProject } = this.#needs;
    const loaded = await surface.chatGetHistory();
    if (!isCurrent()) return;
    if (loaded.messages.length > 0) return this.#show(loaded, 'first');
    if (!resumeWindowActiveSession) return this.#startFresh(loaded, freshProject(), isCurrent);

    const last = await surface.chatMainActiveState();
    if (!isCurrent()) return;
    const sessionId = last?.mainActiveMode === 'resume' ? last.mainActiveSessionId : null;
    const isLoaded = sessionId !== null && (await this.#resume(sessionId)) === undefined;
    if (!isCurrent()) return;
    if (!isLoaded) return this.#startFresh(loaded, undefined, isCurrent);
    const history = await surface.chatSessionHistory(sessionId);
    if (isCurrent() && history.ok) this.#show({ ...history, sessionId, sessionKind: 'main' }, 'first');
  }

  async #startFresh(loaded: Conversation, project: ChatProject | undefined, isCurrent: IsCurrent): Promise<void> {
    const isThere = !project || projectRootEquals(loaded.projectRoot, project.projectRoot);
    if (loaded.sessionKind === 'main' && isThere) return this.#show(loaded, 'first');
    if (!(await this.#begin(project)) || !isCurrent()) return;
    const fresh = await this.#needs.surface.chatGetHistory();
    if (isCurrent()) this.#show(fresh, 'first');
  }

  async #begin(project: ChatProject | undefined): Promise<boolean> {
    const options = project?.projectRoot ? { projectRoot: project.projectRoot } : undefined;
    const answer = await this.#leave(() => this.#needs.surface.chatNew(options));
    if (!answer.ok) this.#needs.onChatNewRefused(answer.error);
    return answer.ok;
  }

  /** Answers nothing when the conversation is loaded, else the pane that holds it, if one does. */
  async #resume(sessionId: string): Promise<string | null | undefined> {
    const answer = await this.#leave(() => this.#needs.surface.chatSessionResume(sessionId));
    if (answer?.ok) return undefined;
    return answer && 'holderChatGroupId' in answer ? answer.holderChatGroupId : null;
  }

  /** Only a refusal says that the main process still has the conversation on screen. */
  async #leave<Answer extends { ok: boolean } | undefined>(request: () => Promise<Answer>): Promise<Answer> {
    const hadMoved = this.#hasMoved;
    this.#hasMoved = true;
    const answer = await request();
    if (answer && !answer.ok) this.#hasMoved = hadMoved;
    return answer;
  }

  async #showLoaded(isCurrent: IsCurrent): Promise<void> {
    const loaded = await this.#needs.surface.chatGetHistory();
    if (isCurrent()) this.#show(loaded);
  }

  /** One at a time, so that the last one asked for is also the last one loaded. */
  async #change<Answer>(
    work: (isCurrent: IsCurrent) => Promise<Answer>,
    failed: Answer,
    problem = '[useSessions] conversation change failed',
  ): Promise<Answer> {
    this.#generation += 1;
    const generation = this.#generation;
    const isCurrent = () => generation === this.#generation;
    const before = this.#running;
    const { promise, resolve } = Promise.withResolvers<void>();
    this.#running = promise;
    this.#update({ status: 'changing' });
    await before;
    let answer = failed;
    try {
      if (isCurrent()) answer = await work(isCurrent);
    } catch (error) {
      console.warn(problem, errorMessageOf(error));
    }
    if (isCurrent()) await this.#settle(isCurrent);
    resolve();
    return answer;
  }

  async #settle(isCurrent: IsCurrent): Promise<void> {
    try {
      if (this.#hasMoved) await this.#showLoaded(isCurrent);
    } catch (error) {
      console.warn('[useSessions] the loaded conversation could not be read:', errorMessageOf(error));
    }
    if (isCurrent()) this.#update({ status: this.#hasMoved ? 'unknown' : 'shown' });
  }

  #show(conversation: Conversation, place: 'first' | 'above' | 'instead' = 'instead'): void {
    const { chat } = this.#needs;
    const { sessionId, sessionKind, sessionTitle, projectRoot, projectName, preambleChars = 0 } = conversation;
    const entries = historyToEntries(conversation.messages);
    const isSame = sessionId === this.#session.currentSessionId;
    if (place !== 'first' && !isSame) chat.resetForNewSession();
    chat.restoreSubAgentSpawns(conversation.restoredSubAgents ?? []);
    if (place === 'first') chat.applyInitialSession(entries);
    // The history knows only a part of a turn that still runs.
    else if (place === 'above' || (isSame && chat.getSnapshot().streaming)) chat.putHistoryAboveLatestTurn(entries);
    else chat.applyLoadedSession(entries);
    if (place === 'first' && conversation.runningTurn) chat.joinTurn(conversation.runningTurn);
    this.#hasMoved = false;
    this.#update({
      currentSessionId: sessionId,
      currentSessionKind: sessionKind || 'main',
      currentSessionTitle: entries.length > 0 ? sessionTitle : undefined, // an empty one is a new chat
      currentSessionProject: this.#sameProject({
        ...(projectRoot && { projectRoot }),
        ...(projectName && { projectName }),
      }),
      preambleChars,
    });
  }

  #sameProject(project: ChatProject): ChatProject {
    const { currentSessionProject: shown } = this.#session;
    const isSame = shown.projectRoot === project.projectRoot && shown.projectName === project.projectName;
    return isSame ? shown : project;
  }

  #isShown(sessionId: string): boolean {
    return this.#session.currentSessionId === sessionId && this.#session.status === 'shown';
  }

  #update(part: Partial<PaneSession>): void {
    const next = { ...this.#session, ...part };
    if ((Object.keys(next) as (keyof PaneSession)[]).every((key) => next[key] === this.#session[key])) return;
    this.#session = next;
    this.#changed.fire();
  }
}

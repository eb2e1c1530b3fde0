/*
 * Gives the app one object for starting, resuming, watching, interrupting and messaging child
 * conversations. Most methods only hand the shared state to a function of a neighbouring module.
 * The logic kept here concerns tracked runs: which conversation may see one, how they are sorted,
 * and how one is stopped. Status calls read the run table in memory, while the persisted-spawn
 * calls read the stored sessions, so the two can give different lists for the same parent.
 */
import { CodedError } from '../../../shared/coded-error.ts';
import { resolveSubAgentCeilingMs } from '../../../shared/tool-timeout-policy.ts';
import type { SessionListQuery } from '../../sessions/session-list.ts';
import type { SessionActivity, SubAgentRunnerPort } from '../chat-service/contracts.ts';
import type { GuidanceOptions, ToolRegistryPort } from '../contracts.ts';
import { cleanupTerminalChildSession } from './child-cleanup.ts';
import { roundBudget } from './child-conversation.ts';
import type {
  QuestionWait,
  SubAgentLifecycle,
  SubAgentRun,
  SubAgentRunOptions,
  SubAgentRunSnapshot,
  SubAgentSpawnSpec,
  SubAgentTurnResult,
} from './contracts.ts';
import * as directives from './directives.ts';
import type { AgentSend, AgentSendDrop, ParentDelivery } from './message-ports.ts';
import * as parentMessages from './parent-messages.ts';
import * as peers from './peers.ts';
import { readPersistedTranscript } from './persisted-transcript.ts';
import * as questions from './questions.ts';
import * as withdrawal from './root-withdrawal.ts';
import { resumeWithPolicy, spawnChild } from './start-child.ts';
import { type SubAgentRunnerDeps, SubAgentState } from './sub-agent-state.ts';
import { isTerminalTaskState } from './task-states.ts';
import { type A2AProfileBinding, resolveA2AWireBindingMetadata, type WireChild } from './wire-binding.ts';
import * as wire from './wire-runs.ts';

interface ReadOptions {
  /** The answer tells the parent how its children ended, so nobody has to tell it again. */
  deliversReportToParent?: boolean;
}

// The one service that runs conversations which work for others: those that the user's own start, those of the work
// board, and those of peers. The modules beside this one do the work.
export class SubAgentRunner implements SubAgentRunnerPort {
  /**
   * Made once and passed to the helpers, so that a run recorded by a start is there for later
   * status, interrupt and message calls. A second runner would have maps of its own and would not
   * see the runs of this one.
   */
  readonly #state: SubAgentState;

  constructor(deps: SubAgentRunnerDeps) {
    this.#state = new SubAgentState(deps);
  }

  parentToolRegistry(): ToolRegistryPort {
    return this.#state.deps.toolRegistry;
  }

  // Runs

  spawn(
    spec: SubAgentSpawnSpec,
    lifecycle?: SubAgentLifecycle,
    options?: Pick<SubAgentRunOptions, 'abortSignal'>,
  ): Promise<SubAgentTurnResult> {
    // A fresh start takes only an abort signal as an option. Whether it runs in the background is
    // part of the spec, whereas a resume gets that in its options.
    return spawnChild(this.#state, spec, lifecycle, options);
  }

  resumeWithPolicy(
    childSessionId: string,
    text: string,
    title: string,
    lifecycle?: SubAgentLifecycle,
    originSessionId?: string,
    spawnId?: string,
    isWireBound?: boolean,
    options?: SubAgentRunOptions & { background?: boolean },
  ): Promise<SubAgentTurnResult> {
    // The bare name is the imported function, because a method is reached only through this. The
    // call is therefore not recursive.
    return resumeWithPolicy(
      this.#state,
      childSessionId,
      text,
      title,
      lifecycle,
      originSessionId,
      spawnId,
      isWireBound,
      options,
    );
  }

  /** How long a child may work before it has to stop between two rounds. */
  runCeilingMs(): number {
    // Worked out at each call from the round budget of the parent's dependencies, not kept. The
    // agent_spawn tool adds the length of one last round to it, since a child can stop only
    // between rounds.
    return resolveSubAgentCeilingMs(roundBudget(this.#state.deps.parentDeps));
  }

  /**
   * Undefined stands both for an id that is not tracked and for a run of another conversation, so
   * the caller cannot tell the two apart.
   */
  getRunStatus(id: string, originSessionId: string, options?: ReadOptions): SubAgentRunSnapshot | undefined {
    const run = this.#visibleRun(id, originSessionId);
    return run && this.#shown(run, options);
  }

  listRunStatuses(originSessionId: string, options?: ReadOptions): SubAgentRunSnapshot[] {
    // Turns the status into 1 or 0 for the subtraction below. With a finished a and a running b it
    // gives 1 - 0 = 1, which puts b first.
    const isRunning = (run: SubAgentRun) => Number(run.status === 'running');
    // Two runs of the same group give 0, and only then does the time decide, with the latest
    // updatedAt first. The sort works on a copy, so the array from the run table keeps its order.
    return this.#state.trackedRuns
      .ofOrigin(originSessionId)
      .toSorted((a, b) => isRunning(b) - isRunning(a) || (a.updatedAt < b.updatedAt ? 1 : -1))
      .map((run) => this.#shown(run, options));
  }

  /**
   * Requests the stop and returns without waiting for it, so ok does not mean that the child's
   * work is over. Whoever needs the end must also await the in-flight promise, as abandonSession
   * does below.
   */
  interruptRun(id: string, originSessionId: string): { ok: boolean; message: string; run?: SubAgentRunSnapshot } {
    const { trackedRuns } = this.#state;
    const run = this.#visibleRun(id, originSessionId);
    if (!run) return { ok: false, message: `sub-agent run not found: ${id}` };
    // A waiting or finished run is refused, and so is one that has no abort function yet. The
    // snapshot goes along, so that the caller can see which state the run is in.
    if (run.status !== 'running' || !run.abort) {
      return { ok: false, message: `sub-agent run is not running: ${id}`, run: trackedRuns.snapshotRun(run) };
    }
    run.abort(new CodedError('sub-agent-interrupted', 'the sub-agent was interrupted'));
    // Recorded at once, without waiting for the child to notice the abort. The pair matches
    // subAgentResultTaskState, which also turns the stop reason 'interrupted' into
    // TASK_STATE_CANCELED. It comes before the snapshot below, so that the answer already shows
    // the canceled state.
    trackedRuns.updateRun(run, { taskState: 'TASK_STATE_CANCELED', stopReason: 'interrupted' });
    return { ok: true, message: `interrupt requested for sub-agent run: ${id}`, run: trackedRuns.snapshotRun(run) };
  }

  /**
   * The ownership check behind status and interrupt calls: a run is given out only to the
   * conversation that started it. New lookups by id should go through here too, or one
   * conversation could read or stop the children of another.
   */
  #visibleRun(id: string, originSessionId: string): SubAgentRun | undefined {
    const run = this.#state.trackedRuns.get(id);
    return run?.originSessionId === originSessionId ? run : undefined;
  }

  /**
   * This read can change the run. When the answer goes to the parent and the child has reached a
   * terminal state, the run itself is marked as reported. A child still at work is not marked,
   * because its report is yet to come. A caller that only displays runs must leave the option off,
   * or the parent would count as told.
   */
  #shown(run: SubAgentRun, { deliversReportToParent = false }: ReadOptions = {}): SubAgentRunSnapshot {
    if (deliversReportToParent && isTerminalTaskState(run.taskState)) run.terminalReportRead = true;
    return this.#state.trackedRuns.snapshotRun(run);
  }

  // What is on disk

  listPersistedSpawnsForOrigin(originSessionId: string) {
    // A spawn without a recorded state gets no taskState key at all, rather than one set to
    // undefined. The agent_list tool shows such a child as 'unrecorded'.
    return this.#state.sessions.ofOrigin(originSessionId).map(({ title, childSessionId, taskState }) => ({
      title,
      childSessionId,
      ...(taskState && { taskState }),
    }));
  }

  isResumeExhausted(childSessionId: string): boolean {
    return this.#state.sessions.isResumeExhausted(childSessionId);
  }

  isPersistedSpawnOfOrigin(originSessionId: string, childSessionId: string): boolean {
    return this.#state.sessions.isPersistedSpawnOfOrigin(originSessionId, childSessionId);
  }

  /**
   * Gets the stored sessions and not the whole state, so the transcript does not draw on tracked
   * or in-flight runs.
   */
  getPersistedTranscript(request: { childSessionId: string; originSessionId?: string }) {
    return readPersistedTranscript(this.#state.sessions, request);
  }

  // Lists of conversations

  getSessionActivitySnapshot(): ReadonlyMap<string, SessionActivity> {
    const { trackedRuns } = this.#state;
    // Children that wait or have ended get no entry, so a missing key means that the child is not
    // running. The keys are the ids of the children, not of their parents, and attention is true
    // while an approval is pending for that child.
    const running = trackedRuns.all().filter(({ status }) => status === 'running');
    return new Map(
      running.map((run) => [
        run.childSessionId,
        { running: true, attention: trackedRuns.snapshotRun(run).pendingApproval !== undefined },
      ]),
    );
  }

  listSubAgentSessionParents() {
    return this.#state.sessions.parents();
  }

  getSessionListEntry(sessionId: string) {
    return this.#state.sessions.store.getSessionListEntry(sessionId);
  }

  /**
   * The two fixed fields are spread after the query and so win over it, even if a caller passes
   * them in spite of the type.
   */
  listWorkBoardRunSessions(query: Omit<SessionListQuery, 'kind' | 'workBoardRuns'> = {}) {
    return this.#state.sessions.store.listSessionsPage({ ...query, kind: 'subagent', workBoardRuns: true });
  }

  /** Of a child that is at work, the conversation that it works for. */
  liveOriginSessionId(sessionId: string): string | undefined {
    // Looks only at children whose conversation is loaded. One known just from the store gives
    // undefined.
    return this.#state.activeChildren.get(sessionId)?.originSessionId;
  }

  /** Whoever deletes the conversation of a child that is at work has to end that first. */
  openConversations() {
    // The array is built at the time of the call, but the in-flight run is looked up only when
    // abandonSession is called.
    const { activeChildren, inFlight } = this.#state;
    return [...activeChildren.values()].map(({ childSessionId, originSessionId, loop }) => ({
      loop,
      host: undefined,
      // The interrupt merely asks for the stop; the await is what makes sure that the run has come
      // to its end before the session is deleted. A refused interrupt is ignored, as the run may
      // have stopped already. Without an in-flight entry there is nothing to wait for.
      abandonSession: async () => {
        this.interruptRun(childSessionId, originSessionId);
        await inFlight.get(childSessionId)?.promise;
      },
    }));
  }

  // Folders that the user takes away

  countTurnsAbortedByWorkspaceRootRemoval(root: string, options?: withdrawal.RootWithdrawal): number {
    return withdrawal.countTurnsAbortedByWorkspaceRootRemoval(this.#state, root, options);
  }

  revokeWorkspaceRoot(root: string, options?: withdrawal.RootWithdrawal) {
    return withdrawal.revokeWorkspaceRoot(this.#state, root, options);
  }

  // Messages to parents

  deliverToParent(delivery: ParentDelivery, options?: { terminalReport?: boolean }) {
    return parentMessages.deliverToParent(this.#state, delivery, options);
  }

  peekParentMailbox(parentSessionId: string) {
    return parentMessages.peekParentMailbox(this.#state, parentSessionId);
  }

  acknowledgeParentMailbox(parentSessionId: string, entryIds: readonly string[]) {
    return parentMessages.acknowledgeParentMailbox(this.#state, parentSessionId, entryIds);
  }

  prepareEphemeralParentDelivery(delivery: ParentDelivery): boolean {
    return parentMessages.prepareEphemeralParentDelivery(this.#state, delivery);
  }

  releaseEphemeralChildAddress(parentSessionId: string, childSessionId: string, messageId: string): void {
    parentMessages.releaseEphemeralChildAddress(this.#state, parentSessionId, childSessionId, messageId);
  }

  resolveSubAgentAddress(parentSessionId: string, childSessionId: string, messageId: string) {
    return parentMessages.resolveSubAgentAddress(this.#state, parentSessionId, childSessionId, messageId);
  }

  // Messages between children

  isSubAgentOriginActive(originSessionId: string): boolean {
    return peers.isSubAgentOriginActive(this.#state, originSessionId);
  }

  resolveSubAgentSender(childSessionId: string) {
    return peers.resolveSubAgentSender(this.#state, childSessionId);
  }

  resolveSubAgentPeer(senderChildSessionId: string, recipientChildSessionId: string) {
    return peers.resolveSubAgentPeer(this.#state, senderChildSessionId, recipientChildSessionId);
  }

  sendAgentMessage(send: AgentSend) {
    return questions.sendAgentMessage(this.#state, send);
  }

  auditAgentSendDrop(drop: AgentSendDrop): void {
    questions.auditAgentSendDrop(this.#state, drop);
  }

  reserveQuestionWait(childSessionId: string, question: string) {
    return questions.reserveQuestionWait(this.#state, childSessionId, question);
  }

  cancelQuestionWait(childSessionId: string, token: string): void {
    questions.cancelQuestionWait(this.#state, childSessionId, token);
  }

  prepareQuestionStageForPersistence(wait: QuestionWait | undefined, result: SubAgentTurnResult) {
    return questions.prepareQuestionStageForPersistence(this.#state, wait, result);
  }

  commitQuestionStageAfterPersistence(wait: QuestionWait | undefined, result: SubAgentTurnResult) {
    return questions.commitQuestionStageAfterPersistence(this.#state, wait, result);
  }

  cleanupTerminalChildSession(childSessionId: string, taskState: string | undefined): Promise<void> {
    return cleanupTerminalChildSession(this.#state, childSessionId, taskState);
  }

  // Messages to children

  deliverParentMessageToChild(originSessionId: string, childSessionId: string, text: unknown) {
    return directives.deliverParentMessageToChild(this.#state, originSessionId, childSessionId, text);
  }

  queueParentMessageToChild(originSessionId: string, childSessionId: string, text: unknown) {
    // Goes through the method above, so both names share one path and one result. The text stays
    // unknown here, as agent_guide passes on what the model wrote.
    return this.deliverParentMessageToChild(originSessionId, childSessionId, text);
  }

  queueHostDirectiveToWorkBoardChild(
    originSessionId: string,
    childSessionId: string,
    text: unknown,
    callbacks?: Pick<GuidanceOptions, 'onInjected' | 'onDropped'>,
  ) {
    // Unlike the parent's path, this one accepts callbacks, limited to onInjected and onDropped.
    return directives.queueHostDirectiveToWorkBoardChild(this.#state, originSessionId, childSessionId, text, callbacks);
  }

  // Tasks of peers

  spawnFromA2AWire(input: { messageText: string }, binding: A2AProfileBinding, lifecycle: wire.WireLifecycle) {
    return wire.spawnFromA2AWire(this.#state, input, binding, lifecycle);
  }

  resumeFromA2AWire(
    input: { resumeId: string; messageText: string },
    handler: { handlerId: string },
    lifecycle?: SubAgentLifecycle,
  ) {
    return wire.resumeFromA2AWire(this.#state, input, handler, lifecycle);
  }

  cancelA2AWireRun(childSessionId: string, handler: { handlerId: string }) {
    return wire.cancelA2AWireRun(this.#state, childSessionId, handler);
  }

  snapshotA2AWireRun(childSessionId: string, stored: WireChild) {
    return wire.snapshotA2AWireRun(this.#state, childSessionId, stored);
  }

  resolveA2AWireBindingMetadata(childSessionId: string, handlerId: string) {
    // Like the transcript, this is answered from the sessions alone, without the tables of
    // tracked, loaded or in-flight runs.
    return resolveA2AWireBindingMetadata(this.#state.sessions, childSessionId, handlerId);
  }
}

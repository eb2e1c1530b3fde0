/*
 * Ties the state of a conversation to the functions that work on it: most methods pass `this` to a
 * module function, which reads and changes the fields inherited from LoopState. What is decided
 * here are the rules that those functions share. A turn counts as active while
 * currentAbortController is set, and guidance is queued only during that time. A change of session
 * is exclusive and is proved by a lease, which is compared by identity. The provider is built in
 * the background, and only the newest build may write its outcome, so code that needs it first
 * awaits whenProviderReady.
 */
import type { Tracer } from '@opentelemetry/api';
import { CodedError } from '../../shared/coded-error.ts';
import { Emitter } from '../../shared/event.ts';
import type { TurnInputOrigin } from '../../shared/turn-event.ts';
import type { LLMVendor } from '../../shared/models/vendors.ts';
import { createLogger } from '../logging/logger.ts';
import { resolveLoopProvider } from '../models/provider-loop.ts';
import type {
  ConversationLoopDeps,
  GuidanceDisposition,
  GuidanceOptions,
  ManualCompactOptions,
  PreflightOptions,
  ProjectContext,
  ProjectOptions,
  RequestProjectionContext,
  RolePrompt,
  RootRevocationOptions,
  SessionTransitionLease,
  StepTracer,
  ToolExecutorPort,
  ToolRegistryPort,
  TurnCallbacks,
  TurnResult,
  TurnRunOptions,
  TurnToolScope,
} from './contracts.ts';
import { generateCompactionText, generateText } from './generated-text.ts';
import * as operations from './loop-operations.ts';
import { LoopState, type SessionKind } from './loop-state.ts';
import * as requests from './turn/request-projection.ts';
import { cleanupSession } from './session-cleanup.ts';
import { emptyToolRegistry, refusingToolExecutor } from './without-tools.ts';
import { readToolResultForChunk } from './turn/tool-result-reader.ts';
import * as toolScope from './tool-offer/tool-scope.ts';
import { runTurn } from './turn/turn.ts';

const log = createLogger('conversation');

/**
 * Counted after trimming, in the units of string length.
 */
const GUIDANCE_CHARS = 8_000;
/**
 * How many pieces of guidance may wait at one time.
 */
const GUIDANCE_ITEMS = 16;

// One conversation with the agent: its session, its tools, its model and the turn that runs in it. What it does with
// them lies in modules that take the conversation; their operations are gathered here for everybody else.
export class ConversationLoop extends LoopState {
  readonly deps: ConversationLoopDeps;
  readonly toolRegistry: ToolRegistryPort;
  readonly toolExecutor: ToolExecutorPort;
  /**
   * Made for one session id; it must be rebound once the id changes.
   */
  stepTracer: StepTracer | undefined;
  readonly #transitionSettled = new Emitter<void>();
  /**
   * The newest build. Older ones compare themselves with it to learn that they have been
   * overtaken.
   */
  #providerBuild: Promise<void> = Promise.resolve();

  constructor(deps: ConversationLoopDeps) {
    super();
    // The dependencies must be in place before the calls below, since rebindTracer and
    // refreshProvider read them.
    this.deps = deps;
    this.toolRegistry = deps.toolRegistry ?? emptyToolRegistry;
    this.toolExecutor = deps.createToolExecutor?.(deps) ?? refusingToolExecutor;
    this.rebindTracer();
    // A constructor cannot wait. Until the build ends providerPending stays true, and a failed
    // build is kept as text in providerBuildError.
    void this.refreshProvider();
    deps.updateApprovalSurface?.({ kind: 'attach', sessionId: this.sessionId, surface: null });
  }

  get settingsService() {
    return this.deps.settingsService;
  }

  get networkFetch() {
    return this.deps.networkFetch;
  }

  get tracer(): Tracer | undefined {
    return this.deps.tracer;
  }

  /** The model that takes the place of the configured one. */
  get modelOverride(): string | undefined {
    // The choice made for this session wins over the one from the dependencies; undefined means no
    // override.
    return this.sessionModelOverride ?? this.deps.modelOverride;
  }

  // Turns

  runTurn(
    input: string,
    callbacks: TurnCallbacks = {},
    abortSignal?: AbortSignal,
    options: TurnRunOptions = {},
  ): Promise<TurnResult> {
    // The bare name is the imported function, not this method. The same holds for cleanupSession,
    // generateText and the other methods that share a name with their import.
    return runTurn(this, input, callbacks, abortSignal, options);
  }

  hasActiveTurn(): boolean {
    // A manual compaction has a controller of its own and does not count as a turn.
    return this.currentAbortController !== null;
  }

  /**
   * Stops a turn and a manual compaction alike, and does nothing when neither is running.
   */
  abortCurrentTurn(reason: Error): void {
    this.currentAbortController?.abort(reason);
    this.manualCompactionAbortController?.abort(reason);
  }

  /**
   * The first test that fails gives the answer, so blank text is 'empty' even when no turn is
   * running. Only 'queued' means that the text was taken.
   */
  enqueueGuidance(text: string, options: GuidanceOptions = {}, principal?: unknown): GuidanceDisposition {
    if (this.isSessionTransitioning()) return 'session-transition';
    const trimmed = text.trim();
    if (trimmed === '') return 'empty';
    if (trimmed.length > GUIDANCE_CHARS) return 'too-long';
    if (!this.hasActiveTurn()) return 'no-active-turn';
    if (this.guidanceQueue.length >= GUIDANCE_ITEMS) return 'queue-full';
    // The trimmed text comes after the spread, so nothing in the options can replace it. A
    // principal is stored only when one was given.
    this.guidanceQueue.push({ ...options, text: trimmed, ...(principal !== undefined && { principal }) });
    return 'queued';
  }

  queueGuidanceWithDisposition(text: string, options: GuidanceOptions = {}): GuidanceDisposition {
    return this.enqueueGuidance(text, options);
  }

  /** An idle conversation has nothing to revoke: the mark would stop the turns of its next project. */
  revokeProjectWork(): void {
    if (!this.hasActiveTurn()) return;
    // The mark is set before the abort because abort listeners run at once and may already look at
    // it.
    this.projectWorkRevoked = true;
    this.currentAbortController?.abort(new Error('project work revoked'));
  }

  // The session

  getSessionId = () => this.sessionId;
  /**
   * Being arrow fields, these getters keep their `this` when they are passed around as plain
   * functions.
   */
  getSessionEpoch = () => this.sessionEpoch;
  getSessionKind = () => this.sessionKind;
  getHistory = () => this.history;
  getSessionProjectRoot = () => this.sessionProjectRoot;
  getSessionProjectName = () => this.sessionProjectName;
  getSessionProjectIsDefault = () => this.sessionProjectIsDefault;

  /**
   * An unknown root or name is left out altogether, so a spread of this object never brings in a
   * null.
   */
  getSessionProjectContext(): ProjectContext {
    return {
      ...(this.sessionProjectRoot !== null && { projectRoot: this.sessionProjectRoot }),
      ...(this.sessionProjectName !== null && { projectName: this.sessionProjectName }),
    };
  }

  getSessionExecutionCwd(): string {
    // The session's own project comes first, then the default project, then the directory of the
    // process.
    return this.sessionProjectRoot ?? this.deps.getDefaultProject?.()?.projectRoot ?? process.cwd();
  }

  getTurnAdditionalDirectories(): string[] {
    // A copy, so that a caller cannot change the list of the running turn.
    return [...this.turnAdditionalDirectories];
  }

  addTurnAdditionalDirectory(directory: string): void {
    // Paths are compared as plain strings: '/a' and '/a/' would count as two directories.
    if (!this.turnAdditionalDirectories.includes(directory)) this.turnAdditionalDirectories.push(directory);
  }

  addSessionAdditionalDirectory(directory: string): void {
    if (!this.sessionAdditionalDirectories.includes(directory)) this.sessionAdditionalDirectories.push(directory);
  }

  /**
   * The epoch grows even if the same id is set again, so work begun earlier can tell that the
   * session has changed. A revocation belongs to the old session and ends with it.
   */
  replaceSessionIdentity(sessionId: string): void {
    this.sessionId = sessionId;
    this.sessionEpoch += 1;
    this.projectWorkRevoked = false;
  }

  rebindTracer(): void {
    // The id is read at the time of the call, so this has to come after a change of identity.
    this.stepTracer = this.deps.createStepTracer?.(this.sessionId, this.deps.tracer);
  }

  sessionMetaForLifecycle() {
    return {
      sessionKind: this.sessionKind,
      ...(this.sessionRoutineId !== null && { routineId: this.sessionRoutineId }),
      ...(this.sessionRoutineTitle !== null && { routineTitle: this.sessionRoutineTitle }),
      ...this.getSessionProjectContext(),
    };
  }

  /**
   * The session id can be given for an event that concerns a session other than the current one.
   */
  async fireLifecycleEvent(event: string, details: Record<string, unknown>, sessionId = this.sessionId): Promise<void> {
    try {
      // Awaited inside the try, so that a rejected promise ends in the log as well as a direct
      // throw.
      await this.deps.scriptHookManager?.runLifecycleEvent(event, sessionId, 'unknown', details);
    } catch (error) {
      log.warn('%s hooks failed: %s', event, error); // they observe; nothing waits for their word
    }
  }

  // Changes of session

  beginSessionTransition(reason: string): SessionTransitionLease {
    // Nothing is awaited between this test and the assignment below, so two callers cannot both
    // get a lease.
    if (this.activeSessionTransition) throw new CodedError('conversation-loop:session-transition-in-progress');
    // A turn by itself is left running. A manual compaction is aborted, and abortCurrentTurn takes
    // along any turn beside it.
    if (this.manualCompactionAbortController) this.abortCurrentTurn(new Error('session transition started'));
    const { sessionId, sessionEpoch } = this;
    // The lease keeps the id and epoch from before the change, and stays the same when the session
    // gets new ones.
    this.activeSessionTransition = Object.freeze({ sessionId, sessionEpoch, reason });
    return this.activeSessionTransition;
  }

  async runSessionTransition<T>(reason: string, work: (lease: SessionTransitionLease) => T | Promise<T>): Promise<T> {
    // Outside the try on purpose: a caller who is refused must not clear the lease of the one who
    // holds it.
    const lease = this.beginSessionTransition(reason);
    try {
      // Without the await, the lease would be given up while asynchronous work was still going on.
      return await work(lease);
    } finally {
      // Cleared before listeners are told, so that they find the conversation free and may start a
      // transition themselves. This happens after failed work too.
      this.activeSessionTransition = null;
      this.#transitionSettled.fire();
    }
  }

  assertSessionTransitionLease(lease: SessionTransitionLease | undefined): asserts lease is SessionTransitionLease {
    // Only the very object handed out will do: a copy with equal fields fails, and so does the
    // lease of a transition that has ended.
    if (!lease || lease !== this.activeSessionTransition) {
      throw new CodedError('conversation-loop:session-transition-lease-required');
    }
  }

  isSessionTransitioning(): boolean {
    return this.activeSessionTransition !== null;
  }

  onSessionTransitionSettled(listener: () => void): () => void {
    return this.#transitionSettled.event(listener);
  }

  cleanupSession(lease?: SessionTransitionLease): Promise<void> {
    // With a lease the cleanup joins the caller's transition; opening a second one would throw.
    return lease
      ? cleanupSession(this, lease)
      : this.runSessionTransition('session-cleanup', (own) => cleanupSession(this, own));
  }

  initializeConversation(kind: SessionKind, project?: ProjectOptions): void {
    operations.initializeConversation(this, kind, project);
  }

  /**
   * The lease of a transition already under way can be handed in here, as it can with loadSession,
   * resumeSession and startRoutineConversation.
   */
  newConversation(kind?: SessionKind, project?: ProjectOptions, lease?: SessionTransitionLease) {
    return operations.newConversation(this, kind, project, lease);
  }

  loadSession(sessionId: string, lease?: SessionTransitionLease) {
    return operations.loadSession(this, sessionId, lease);
  }

  resumeSession(sessionId: string, lease?: SessionTransitionLease) {
    return operations.resumeSession(this, sessionId, lease);
  }

  startRoutineConversation(routineId: string, title: string, firedAt?: string, lease?: SessionTransitionLease) {
    return operations.startRoutineConversation(this, routineId, title, firedAt, lease);
  }

  branchFromCheckpoint(compactNum: number) {
    return operations.branchFromCheckpoint(this, compactNum);
  }

  listSessions(limit?: number) {
    return operations.listSessions(this, limit);
  }

  revokeWorkspaceRoot(root: string, options?: RootRevocationOptions) {
    return operations.revokeWorkspaceRoot(this, root, options);
  }

  wouldWorkspaceRootRemovalAbortTurn(root: string, options?: RootRevocationOptions) {
    return operations.wouldWorkspaceRootRemovalAbortTurn(this, root, options);
  }

  handleSlashCommand(
    name: string,
    args: string,
    inputOrigin: TurnInputOrigin | undefined,
    callbacks: TurnCallbacks,
    anchorMessageId: string,
  ) {
    return operations.handleSlashCommand(this, name, args, inputOrigin, callbacks, anchorMessageId);
  }

  manualCompact(options?: ManualCompactOptions) {
    return operations.manualCompact(this, options);
  }

  runPreflightGuard(
    projection: RequestProjectionContext,
    abortSignal?: AbortSignal,
    callbacks?: TurnCallbacks,
    options?: PreflightOptions,
  ) {
    return operations.runPreflightGuard(this, projection, abortSignal, callbacks, options);
  }

  // The model

  /** Each change of settings calls this; a slower, earlier build never takes the place of a later one. */
  refreshProvider(): Promise<void> {
    this.providerPending = true;
    // The getter's value overrides the modelOverride inside the dependencies, so that a choice
    // made for the session counts.
    const build = resolveLoopProvider({ ...this.deps, modelOverride: this.modelOverride }).then(
      (provider) => {
        // Say build A is slow and B starts after it. When A ends, the field holds B, so A changes
        // nothing and providerPending stays true until B is done.
        if (build !== this.#providerBuild) return;
        this.provider = provider;
        this.providerBuildError = undefined;
        this.providerPending = false;
      },
      (error: unknown) => {
        if (build !== this.#providerBuild) return;
        // A failed build also drops the provider that worked before, so no turn goes on with
        // settings that no longer apply.
        this.provider = null;
        this.providerBuildError = error instanceof Error ? error.message : String(error);
        this.providerPending = false;
      },
    );
    // Set before the handlers above can run, since promise callbacks wait until the current code
    // has finished.
    this.#providerBuild = build;
    // A provider that could not be built does not reject this promise; the fields tell how it
    // went.
    return build;
  }

  async whenProviderReady(): Promise<void> {
    // A refresh during the wait puts a newer build in the field. The older one then ends with
    // providerPending still true, and the loop goes round to await the newer.
    while (this.providerPending) await this.#providerBuild;
  }

  getVendor(): LLMVendor {
    // While there is no provider, the vendor named in the settings has to do.
    return this.provider?.vendor ?? this.settingsService.get('llm').provider;
  }

  async setSessionModelOverride(model: string | undefined): Promise<void> {
    // Stored before the refresh, which reads it through modelOverride.
    this.sessionModelOverride = model;
    await this.refreshProvider();
  }

  async resetSessionModelOverride(): Promise<void> {
    // Without an override there is nothing to undo, and a rebuild is spared.
    if (this.sessionModelOverride !== undefined) await this.setSessionModelOverride(undefined);
  }

  generateCompactionText(input: string, systemPrompt?: string, signal?: AbortSignal, outputTokenLimit?: number) {
    return generateCompactionText(this, input, systemPrompt, signal, outputTokenLimit);
  }

  generateText(prompt: string, systemPrompt?: string) {
    return generateText(this, prompt, systemPrompt);
  }

  isAutoCompactEnabled(): boolean {
    // Read afresh at each call, so a changed setting counts from the next question on.
    return this.settingsService.get('chat').autoCompact;
  }

  // Prompt and tools

  buildSystemPromptForScope(scope: TurnToolScope, role?: RolePrompt, sessionId?: string) {
    return requests.buildSystemPromptForScope(this, scope, role, sessionId);
  }

  buildTurnContext(input: string, seed: requests.TurnContextSeed | null) {
    return requests.buildTurnContext(this, input, seed);
  }

  /**
   * The parameters are typed in request-projection, so this method follows when they change.
   */
  createRequestProjectionContext(...args: requests.ProjectionArguments) {
    return requests.createRequestProjectionContext(this, ...args);
  }

  estimateCurrentRequestProjection(request: requests.CurrentRequest) {
    return requests.estimateCurrentRequestProjection(this, request);
  }

  resolveToolScope(input: string, options?: toolScope.ToolScopeOptions) {
    return toolScope.resolveToolScope(this, input, options);
  }

  rebuildToolSchemas(scope: TurnToolScope) {
    // Goes straight to the registry; a conversation without one asks the empty registry set in the
    // constructor.
    return this.toolRegistry.getToolSchemasForScope(scope);
  }

  filterAllowedPluginIds(ids: Iterable<string>) {
    return toolScope.filterAllowedPluginIds(this, ids);
  }

  shouldDeferToolSchemas(activePluginIds: ReadonlySet<string>) {
    return toolScope.shouldDeferToolSchemas(this, activePluginIds);
  }

  readToolResultForChunk(toolUseId: string) {
    return readToolResultForChunk(this, toolUseId);
  }
}

/*
 * Builds the system prompt of one conversation from an ordered list of sources, and the context
 * block that goes with each turn. The setters only change the builder's private state; the
 * built-in sources read that state and the deps anew at each build, so a setter must run before
 * the build it is meant for. Memories are searched per turn, outside the prompt, and those
 * injected are noted once in a record that the caller keeps. The size report builds the same
 * sources again and measures them.
 */
import { t } from '../../../i18n/runtime.ts';
import { estimateTokens } from '../../../shared/models/token-estimate.ts';
import { stagedOriginForSource } from '../../../shared/staged-origins.ts';
import { readBoundedTextWindow } from '../../../shared/text-window.ts';
import { createLogger } from '../../logging/logger.ts';
import type { RolePrompt, SystemPromptPort, TurnMemoryInjectionRecord, TurnToolScope } from '../contracts.ts';
import { fenced, REFERENCE_DATA } from './fence.ts';
import type {
  MemorySelection,
  MemoryUsagePort,
  PromptProject,
  PromptState,
  SystemPromptBuilderDeps,
} from './prompt-inputs.ts';
import { localTime } from './local-time.ts';
import { BUILT_IN_SOURCES } from './prompt-sources.ts';

const log = createLogger('system-prompt');

const SEPARATOR = '\n\n';
const MAX_ROLE_NAME_CHARS = 80;
const MAX_TITLE_CHARS = 50;

export interface PromptSource {
  /** Sections stand in the order of their ids. */
  id: number;
  name: string;
  build: () => string;
  /**
   * The builder does not call this itself; it only hands it on through listSources.
   */
  refresh?: () => void;
}

export interface PromptSourceSizeBreakdown {
  sources: { id: number; label: string; chars: number; estTokens: number }[];
  totalChars: number;
  totalEstTokens: number;
}

/** Tells the model who it is, where it works and what it may use: one builder for one conversation. */
export class SystemPromptBuilder implements SystemPromptPort {
  readonly #deps: SystemPromptBuilderDeps;
  /**
   * Each builder has its own object, and this is what keeps conversations apart that share their
   * deps. It is changed in place, because the sources hold on to it.
   */
  readonly #state: PromptState = {
    toolScope: null,
    indexedDocsContext: '',
    projectContext: null,
    appContextSessionId: null,
    activeRolePrompt: null,
    sessionTitle: null,
    routineMode: false,
  };
  #sources: PromptSource[];

  constructor(deps: SystemPromptBuilderDeps) {
    this.#deps = deps;
    this.#sources = BUILT_IN_SOURCES.map(({ id, name, build }) => ({
      id,
      name,
      build: () => build(this.#deps, this.#state),
    }));
  }

  /** For another conversation. It notes no use of memories unless the overrides say where. */
  createIsolated(overrides: Partial<SystemPromptBuilderDeps>): SystemPromptBuilder {
    // The order of the spreads matters: the log is cleared first, so that an override can put one
    // back. State and sources added with addSource do not carry over; the new builder starts with
    // the built-in ones.
    return new SystemPromptBuilder({ ...this.#deps, memoryUsageLog: undefined, ...overrides });
  }

  get memoryUsageRecorder(): MemoryUsagePort | undefined {
    return this.#deps.memoryUsageLog;
  }

  addSource(source: PromptSource): void {
    // The sort is stable, so sources with equal ids keep the order in which they were added.
    this.#sources = [...this.#sources, source].toSorted((a, b) => a.id - b.id);
  }

  listSources(): Pick<PromptSource, 'id' | 'name' | 'refresh'>[] {
    return this.#sources.map(({ id, name, refresh }) => ({ id, name, refresh }));
  }

  setIndexedDocsContext(context: string): void {
    this.#state.indexedDocsContext = context;
  }

  setProjectContext(context: PromptProject | null): void {
    this.#state.projectContext = context;
  }

  setToolScope(scope: TurnToolScope | null): void {
    this.#state.toolScope = scope;
  }

  setRoutineMode(isRoutine: boolean): void {
    this.#state.routineMode = isRoutine;
  }

  setActiveSessionId(sessionId: string | null | undefined): void {
    this.#state.appContextSessionId = sessionId || null;
  }

  /**
   * Instructions that are blank after trimming clear the role, just as null does. A name with
   * nothing left after cleaning becomes 'role', so the attribute is not empty.
   */
  setActiveRolePrompt(role: RolePrompt | null): void {
    const systemPromptAdd = role?.systemPromptAdd.trim();
    this.#state.activeRolePrompt =
      role && systemPromptAdd ? { name: label(role.name, MAX_ROLE_NAME_CHARS) || 'role', systemPromptAdd } : null;
  }

  setSessionTitle(title: string | null): void {
    // A title that is empty once cleaned is stored as null, and the turn context then leaves its
    // line out.
    this.#state.sessionTitle = (title !== null && label(title, MAX_TITLE_CHARS)) || null;
  }

  build(): string {
    const texts = this.#sources.map((source) => source.build()).filter(isSaying);
    // The report builds each source a second time, which is why it hangs on a development switch.
    // It does not go through build, so there is no recursion.
    if (this.isPromptSourceDumpEnabled()) this.#dumpSizes();
    return texts.join(SEPARATOR);
  }

  async buildTurnContext(
    query: string,
    turnSource: string | undefined,
    record?: TurnMemoryInjectionRecord,
  ): Promise<string> {
    // The conversation may move to another project while memories are looked for: everything is read before.
    const { sessionTitle, projectContext } = this.#state;
    const lines = [
      '<turn-context>',
      'Host-supplied context for this turn. It is not a message from the user.',
      `Time: ${localTime(new Date())}`,
      t('be_systemPromptBuilder.environmentDateTimeNote'),
      ...(sessionTitle === null ? [] : [t('be_systemPromptBuilder.currentSessionTitle', { title: sessionTitle })]),
      ...stagedGuidance(turnSource),
    ];
    // The only wait in this method. The lines above are finished by now, and the project is passed
    // in, so a setter called meanwhile has no effect on this turn.
    const { entries, context } = await this.#relevantMemories(query, projectContext);
    // Without text nothing was injected, so nothing is noted as used either.
    if (context !== '') {
      lines.push(fenced({ tag: 'qor-user-memory', lines: [REFERENCE_DATA] }, context));
      if (record) this.recordInjectedMemories(entries, record);
    }
    return [...lines, '</turn-context>'].join('\n');
  }

  /**
   * Without a project root the search gets no project at all. With one, memories that belong to no
   * project are asked for only if this is the default project.
   */
  #relevantMemories(query: string, project: PromptProject | null): MemorySelection | Promise<MemorySelection> {
    const { memoryManager } = this.#deps;
    if (!project?.projectRoot) return memoryManager.selectRelevantMemories(query);
    const { projectRoot, projectName, isDefault } = project;
    return memoryManager.selectRelevantMemories(query, {
      projectRoot,
      projectName,
      includeUnscoped: isDefault === true,
    });
  }

  recordInjectedMemories(entries: MemorySelection['entries'], record: TurnMemoryInjectionRecord): void {
    const { memoryUsageLog } = this.#deps;
    // Entries without an id cannot be noted and are skipped, as are those already in the record:
    // with m2 recorded, the entries m1, none and m2 leave m1.
    const memoryIds = entries.flatMap(({ id }) => (id && !record.recorded.has(id) ? id : []));
    if (!memoryUsageLog || memoryIds.length === 0) return;
    const { sessionId, anchorMessageId } = record;
    memoryUsageLog.record({
      memoryIds,
      via: 'injected',
      sessionId,
      store: this.#deps.memoryStoreForSession?.(sessionId) ?? 'main',
      ...(anchorMessageId !== undefined && { anchorMessageId }),
    });
    // Marked only after the log has taken the row: if it throws, the ids stay open for a later
    // attempt. The caller's set is changed in place, which is how the next call in the turn knows
    // of them.
    for (const id of memoryIds) record.recorded.add(id);
  }

  getSourceSizeBreakdown(scope?: TurnToolScope): PromptSourceSizeBreakdown {
    const { toolScope } = this.#state;
    // The sources read the scope from the state, so it is swapped for the length of this count.
    // Nothing in between waits, so no other call can see the borrowed scope, and the finally block
    // restores it even if a source throws.
    if (scope) this.#state.toolScope = scope;
    try {
      const sources = this.#sources
        .map((source) => ({ id: source.id, label: source.name, text: source.build() }))
        .filter(({ text }) => isSaying(text))
        .map(({ id, label: name, text }) => ({ id, label: name, chars: text.length, estTokens: estimateTokens(text) }))
        .toSorted((a, b) => b.chars - a.chars);
      const sum = (key: 'chars' | 'estTokens') => sources.reduce((total, source) => total + source[key], 0);
      return {
        sources,
        totalChars: sum('chars') + SEPARATOR.length * Math.max(0, sources.length - 1),
        totalEstTokens: sum('estTokens'),
      };
    } finally {
      this.#state.toolScope = toolScope;
    }
  }

  isPromptSourceDumpEnabled(): boolean {
    return process.env.NODE_ENV !== 'production' && Boolean(process.env.QOR_DEV_PROMPT_SOURCE_DUMP);
  }

  #dumpSizes(): void {
    const { sources, totalChars, totalEstTokens } = this.getSourceSizeBreakdown();
    for (const { id, label: name, chars, estTokens } of sources) {
      // Quoted so that a name with spaces or line breaks stays one value on one log line.
      const quoted = JSON.stringify(name);
      log.info('prompt-source-size: id=%s label=%s chars=%s estTokens=%s', id, quoted, chars, estTokens);
    }
    const values = [totalChars, totalEstTokens, sources.length];
    log.info('prompt-source-size: TOTAL chars=%s estTokens=%s sources=%s', ...values);
  }
}

/**
 * Used by both the prompt and the size report, so that they leave out the same sources.
 */
const isSaying = (text: string): boolean => text.trim() !== '';

/** A name from outside that stands within a sentence or an attribute of the prompt. */
const label = (text: string, maxChars: number): string =>
  readBoundedTextWindow(text.replace(/[\r\n"\\<>]/g, ' '), 0, maxChars).text.trim();

/**
 * An unknown source, or one without guidance, gives no lines. Otherwise the origin decides the tag
 * and the messages, and the source is named in each message that has a place for it.
 */
function stagedGuidance(source: string | undefined): string[] {
  const guidance = stagedOriginForSource(source)?.guidance;
  if (!guidance) return [];
  const { tag, lineKeys } = guidance;
  return [`<${tag} priority="high">`, ...lineKeys.map((key) => t(key, { source: source! })), `</${tag}>`];
}

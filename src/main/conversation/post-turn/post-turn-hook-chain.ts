import type { ChatMessage } from '../../../shared/chat-message.ts';
import { definedFields } from '../../../shared/defined-fields.ts';
import type { LlmSettings } from '../../../shared/models/llm-settings.ts';
import { cleanAssistantText, type OutputDirectives } from '../../../shared/output-directives.ts';
import { createLogger } from '../../logging/logger.ts';
import type { SessionStore } from '../../sessions/session-store.ts';
import type { AuditLoggerPort, ConversationLoopDeps, PostTurnInput, PostTurnPort } from '../contracts.ts';
import { type TurnAuditFields, turnAuditOf } from './turn-audit.ts';

declare module '../service-ports.ts' {
  interface AuditLoggerPort {
    logTurn?(turn: TurnAuditFields): void;
  }
}

declare module '../contracts.ts' {
  interface ConversationLoopDeps {
    idleScheduler?: { signalConversation(): unknown };
  }
}

const log = createLogger('post-turn');

/** Stands where the answer held nothing but a mark for the host: a model refuses a history with an empty answer. */
const WORDLESS_ANSWER = '…';

export interface AutomaticCapture extends Pick<
  PostTurnInput,
  'sessionId' | 'turnMessageId' | 'input' | 'projectRoot' | 'projectName' | 'stopReason'
> {
  inputOrigin: NonNullable<PostTurnInput['inputOrigin']>;
  taintReasons?: string[];
}

export interface AutomaticMemoryCapture {
  enqueueAutomatic(capture: AutomaticCapture): unknown;
  scheduleFallbackDrain(): unknown;
}

export interface PostTurnNeeds {
  memoryManager?: { readonly sessions: Pick<SessionStore, 'saveSession' | 'updateSessionMetadata'> };
  memoryCaptureService?: AutomaticMemoryCapture;
  /** Where there is one, it also drains what was queued for memory. */
  idleScheduler?: ConversationLoopDeps['idleScheduler'];
  settingsService?: { get(section: 'llm'): LlmSettings };
  auditLogger?: Pick<AuditLoggerPort, 'logTurn'>;
  onCheckpointSuggested?(sessionId: string, text: string): unknown;
}

export interface PostTurnResult {
  detector: OutputDirectives;
  messagesForPersistence: ChatMessage[];
  isSaved: boolean;
}

// What happens behind a finished turn. No step can stop a later one: whatever fails, the others are done.
export class PostTurnHookChain implements PostTurnPort {
  readonly #needs: PostTurnNeeds;

  constructor(needs: PostTurnNeeds = {}) {
    this.#needs = needs;
  }

  async run(turn: PostTurnInput): Promise<PostTurnResult> {
    const { memoryManager, idleScheduler, auditLogger, settingsService } = this.#needs;
    const { sessionId, output } = turn;
    const detector = await this.#readDirectives(turn);
    const { cleanedText, newTitle } = detector;

    const kept = cleanedText.trim() === '' && output.trim() !== '' ? WORDLESS_ANSWER : cleanedText;
    const messagesForPersistence = kept === output ? turn.messages : withAnswer(turn.messages, output, kept);
    const isSaved = await attempt('saveSession failed: %s', () =>
      memoryManager?.sessions.saveSession(sessionId, messagesForPersistence),
    );
    await attempt('automatic memory capture enqueue failed: %s', () => this.#capture(turn));
    if (memoryManager && newTitle !== null) {
      await attempt('update-title failed: %s', async () => {
        await memoryManager.sessions.updateSessionMetadata(sessionId, (metadata) => ({ ...metadata, title: newTitle }));
        log.info('update-title: session %s title set (%d chars)', sessionId, newTitle.length);
      });
    }
    await attempt('audit failed: %s', () =>
      auditLogger?.logTurn?.(turnAuditOf(turn, cleanedText, settingsService?.get('llm'))),
    );
    await attempt('idle poke failed: %s', () => idleScheduler?.signalConversation());
    return { detector, messagesForPersistence, isSaved };
  }

  async #readDirectives({ sessionId, output }: PostTurnInput): Promise<OutputDirectives> {
    let detector: OutputDirectives = { cleanedText: output, newTitle: null, checkpointSuggested: false };
    await attempt('detect-checkpoint failed: %s', () => void (detector = cleanAssistantText(output)));
    if (detector.checkpointSuggested) {
      log.info('detect-checkpoint: [checkpoint] marker stripped for session %s', sessionId);
      await attempt('onCheckpointSuggested callback failed: %s', () =>
        this.#needs.onCheckpointSuggested?.(sessionId, detector.cleanedText),
      );
    }
    return detector;
  }

  async #capture(turn: PostTurnInput): Promise<void> {
    const { memoryCaptureService: service, idleScheduler } = this.#needs;
    const { sessionId, turnMessageId, input, inputOrigin, projectRoot, projectName, stopReason } = turn;
    if (!service || !inputOrigin) return;
    await service.enqueueAutomatic(
      definedFields({
        sessionId,
        turnMessageId,
        input,
        inputOrigin,
        projectRoot,
        projectName,
        stopReason,
        taintReasons: turn.memoryCaptureTaint,
      }),
    );
    if (!idleScheduler) await service.scheduleFallbackDrain();
  }
}

async function attempt(failure: string, step: () => unknown): Promise<boolean> {
  try {
    await step();
    return true;
  } catch (error) {
    log.warn(failure, error);
    return false;
  }
}

/** A copy of the rows whose last answer says `text` where it said `output`. */
function withAnswer(messages: ChatMessage[], output: string, text: string): ChatMessage[] {
  const at = messages.findLastIndex((row) => row.role === 'assistant');
  const row = messages[at];
  if (row?.role !== 'assistant' || !row.content.includes(output)) return messages;
  return messages.with(at, { ...row, content: row.content.replace(output, () => text) });
}

import type { Event } from '../../../shared/event.ts';
import type { RemoteControllerAuthority } from '../../../shared/remote-controller.ts';
import type { PrivacySettings } from '../../../shared/settings/choices.ts';
import type { TurnEventSink } from '../../../shared/turn-event.ts';
import type { SessionStore } from '../../sessions/session-store.ts';
import type { AuditLoggerPort, RolePrompt, TurnResult } from '../contracts.ts';
import type { ConversationLoop } from '../conversation-loop.ts';

type Awaitable<T> = T | Promise<T>;

/** What a chat group offers to whatever serves it. The main chat has no group id. */
export interface ChatServiceContext {
  conversationLoop: ConversationLoop;
  settingsService: { get(section: 'privacy'): PrivacySettings };
  memoryManager: { readonly sessions: SessionStore };
  chatGroupId?: string;
  auditLogger?: AuditLoggerPort;
  personaPromptStore?: PersonaPromptStorePort;
  getSubAgentRunner?(): SubAgentRunnerPort | null | undefined;
}

export interface PersonaPrompt extends RolePrompt {
  id: string;
  origin?: string;
}

export interface PersonaPromptStorePort {
  get(id: string): Awaitable<PersonaPrompt | null | undefined>;
  /** The plugins whose tools a prompt of a package may bring into its turn. */
  pluginScopeOf?(pluginPromptId: string, input: string): Awaitable<readonly string[] | undefined>;
}

/** What sub-agents reported while their parent had no turn. */
export interface SubAgentMailboxEntry {
  id: string;
  childTitle: string;
  formattedText: string;
  approvalLabel: string;
}

export interface SubAgentMailboxPort {
  peekParentMailbox(parentSessionId: string): Awaitable<readonly SubAgentMailboxEntry[]>;
  acknowledgeParentMailbox(parentSessionId: string, entryIds: readonly string[]): Awaitable<unknown>;
}

export interface SessionActivity {
  running: boolean;
  /** Somebody has to decide or answer something there. */
  attention: boolean;
}

export interface SubAgentRunnerPort extends SubAgentMailboxPort {
  getSessionActivitySnapshot(): ReadonlyMap<string, SessionActivity>;
  /** Which sessions have sub-agents, stored ones included. */
  listSubAgentSessionParents(): readonly { originSessionId: string; projectRoot?: string }[];
}

/** How a message reaches its turn: who admits it, and who hears of it. */
export interface SendContext {
  createStreamEventSink(streamId: number, sendRequestId?: string): TurnEventSink;
  allocateStreamId(): number;
  trackStreamTurn<T>(run: (abortSignal: AbortSignal) => Promise<T>): Promise<T>;
  onTurnSettled: Event<void>;
  abortSignal?: AbortSignal;
  remoteControllerAuthority?: RemoteControllerAuthority;
}

export interface Refusal {
  ok: false;
  error: string;
}

export type SendAnswer = TurnResult | Refusal;

export const refusal = (error: string): Refusal => ({ ok: false, error });

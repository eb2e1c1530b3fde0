/*
 * Builds the conversation loops of one host from its boot context: the main chat and one side chat
 * at once, further loops for panes and chat groups on request. The context is first shaped into
 * one bag of services. Each loop then goes through a local wrapper that adds the rationale wiring,
 * a check for sessions held elsewhere and the directories from the permission settings. The
 * wrapper's callbacks refer to the chat groups, and the groups take the finished main loop, so the
 * order of construction matters.
 */
import type { BootstrapContext } from '../composition/service-map.ts';
import { need } from '../composition/service-map.ts';
import type { ConversationLoop } from '../conversation/conversation-loop.ts';
import { PostTurnHookChain } from '../conversation/post-turn/post-turn-hook-chain.ts';
import type { SystemPromptBuilder } from '../conversation/prompt/system-prompt-builder.ts';
import { readPermissionSettings } from '../permissions/settings/permission-settings.ts';
import { type ChatGroupLoop, ChatGroups } from './chat-groups.ts';
import { type LoopServices } from './loop-services.ts';
import { createMainConversationLoop, createSideChatConversationLoop, promptServicesOf } from './loops.ts';
import { createSystemPromptBuilder, type PromptServices } from './prompt-builders.ts';
import { buildRationaleWiring, type PolicyServices, type RationaleHostPort } from './rationale-wiring.ts';

// The conversations that a host has from its boot on, and those of panes, made when they are asked for.

export interface Conversations {
  systemPromptBuilder: SystemPromptBuilder;
  /** Of the main chat. */
  postTurnHookChain: PostTurnHookChain;
  conversationLoop: ConversationLoop;
  sideChatConversationLoop: ConversationLoop;
  /** For a conversation about one page or terminal. */
  createPaneChatLoop: () => ConversationLoop;
  /**
   * Narrowed by type only: the value is the same ChatGroups instance that the functions below
   * forward to.
   */
  paneChatLoops: Pick<ChatGroups, 'all' | 'holding'>;
  resolveChatGroupLoop: (chatGroupId: string) => ConversationLoop;
  listChatGroupLoops: () => ChatGroupLoop[];
  releaseChatGroupLoop: (chatGroupId: string) => Promise<void>;
  findLoopBySessionId: (sessionId: string) => ConversationLoop | undefined;
  findChatGroupLoop: (chatGroupId: string) => ConversationLoop | undefined;
}

/**
 * The prompt's own narrower settingsService type is left out, so the one from LoopServices stands.
 */
type StageServices = LoopServices &
  PolicyServices &
  Omit<PromptServices, 'settingsService'> & {
    sideChatMemoryManager: LoopServices['memoryManager'];
    rationaleHostService?: RationaleHostPort;
  };

export function buildConversations(context: BootstrapContext): Conversations {
  const services = servicesOf(context);
  // promptServicesOf does not pass on memoryUsageLog, so it is added here. The main chat uses this
  // builder itself; each chat group derives an isolated one from it.
  const builder = createSystemPromptBuilder({
    ...promptServicesOf(services),
    memoryUsageLog: services.memoryUsageLog,
  });
  const { memoryManager, settingsService, auditLogger, memoryCaptureService, idleScheduler } = services;
  // The part that both kinds of hook chain share. Memory capture and the idle scheduler join it
  // for the main chat alone.
  const saving = { memoryManager, settingsService, auditLogger };
  const postTurnHookChain = new PostTurnHookChain({ ...saving, memoryCaptureService, idleScheduler });

  /** A conversation asks about its own session, so it is there before it is complete. */
  const wired = (create: (own: StageServices) => ConversationLoop): ConversationLoop => {
    // Declared ahead of create because the callbacks handed over below read it later. Until create
    // returns it is undefined, so getLoop must not be used while the loop is being constructed.
    let loop: ConversationLoop | undefined;
    const { permissionManager, hookRunner, scriptHookManager, rationaleHostService: service } = services;
    // Order counts here: the wiring and callbacks come after the services and replace entries of
    // the same name. When the wiring comes back empty, it replaces nothing.
    loop = create({
      ...services,
      ...buildRationaleWiring({ service, permissionManager, hookRunner, scriptHookManager, getLoop: () => loop! }),
      // groups is assigned only after the main loop exists. Calling this while the main loop is
      // still being built would throw a ReferenceError.
      sessionHeldElsewhere: (sessionId) => groups.isHeldElsewhere(sessionId, loop),
      getAdditionalDirectories: () => readPermissionSettings().permissions.additionalDirectories,
    });
    return loop;
  };

  const conversationLoop = wired((own) =>
    createMainConversationLoop({ ...own, postTurnHookChain, systemPromptBuilder: builder }),
  );
  // The factory goes through wired again, so each chat-group loop gets callbacks bound to itself.
  // It also gets a fresh hook chain instead of the main chat's.
  const groups: ChatGroups = new ChatGroups(conversationLoop, () =>
    wired((own) =>
      createMainConversationLoop(
        {
          ...own,
          postTurnHookChain: new PostTurnHookChain(saving),
          // Each is told of its own project and session.
          systemPromptBuilder: builder.createIsolated({ memoryUsageLog: builder.memoryUsageRecorder }),
          supportsA2AParentDelivery: true,
        },
        { isPane: true },
      ),
    ),
  );
  return {
    systemPromptBuilder: builder,
    postTurnHookChain,
    conversationLoop,
    sideChatConversationLoop: wired(createSideChatConversationLoop),
    // Makes a new loop at each call, whereas sideChatConversationLoop is a single one made with
    // this object.
    createPaneChatLoop: () => wired(createSideChatConversationLoop),
    paneChatLoops: groups,
    resolveChatGroupLoop: (chatGroupId) => groups.resolve(chatGroupId),
    listChatGroupLoops: () => groups.list(),
    releaseChatGroupLoop: (chatGroupId) => groups.release(chatGroupId),
    findLoopBySessionId: (sessionId) => groups.findBySessionId(sessionId),
    findChatGroupLoop: (chatGroupId) => groups.find(chatGroupId),
  };
}

/** Services that their subsystems have not brought yet are absent, which every conversation can do with. */
function servicesOf(context: BootstrapContext): StageServices {
  const { memoryManager, sideChatMemoryManager, settingsService } = need(
    context,
    'memoryManager',
    'sideChatMemoryManager',
    'settingsService',
  );
  // The boot context holds the logger under another name. The entries written after the spread
  // win, so auditLogger is bootAuditLogger even when that is undefined.
  const all = context as BootstrapContext & { bootAuditLogger?: LoopServices['auditLogger'] };
  const { llmFetch, networkFetch } = context.host;
  return {
    ...(context as Partial<StageServices>),
    auditLogger: all.bootAuditLogger,
    llmFetch: llmFetch as typeof fetch,
    networkFetch: networkFetch as typeof fetch,
    memoryManager,
    sideChatMemoryManager,
    // The compiler cannot match one generic reader with one signature for each section.
    settingsService: settingsService as unknown as StageServices['settingsService'],
  };
}

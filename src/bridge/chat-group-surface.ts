/*
 * Gives a conversation its set of chat methods, each bound to one group id by closure. Requests
 * that concern the conversation carry that id, while sessions, starred messages, plugins and usage
 * are addressed without it. Stream and fallback events arrive for all groups and are filtered down
 * to the bound one. Methods that need proof of a user's gesture take a token and turn it into a
 * proof or a flag just before sending. The public surface is the main group's set plus a way to
 * build one for another group.
 */
import { CHANNELS, MAIN_CHAT_GROUP_ID } from '../contract/app-contract.ts';
import type { ArgsOf } from '../contract/channel-map.ts';
import type { ChatExportFormat, ChatSendRequest, RewindMode } from '../contract/types/chat.ts';
import type { StarredMessage } from '../shared/session-rows.ts';
import type { InputOrigin } from '../shared/chat-origin.ts';
import { isRecord } from '../shared/is-record.ts';
import type { Channels } from './channels.ts';
import {
  captureUserKeyboardIntent,
  consumeUserKeyboardIntent,
  spentProof,
  type UserIntentToken,
} from './user-intent.ts';

/**
 * Optional parts of a send; buildSurfaceForChatGroup copies them into the request only where they
 * are set.
 */
export interface ChatSendOptions {
  pluginPromptId?: string;
  sendRequestId?: string;
  interrupt?: boolean;
}

const { chat, starred, plugins, usage } = CHANNELS;

/** A pane holds the surface of its own conversation, and with it no way to address another pane's. */
export function buildSurfaceForChatGroup({ invoke, subscribe }: Channels, group: string) {
  // The main process labels what it sends with its group. Anything without this label is another pane's.
  const subscribeForChatGroup = <C extends typeof chat.stream | typeof chat.fallback>(
    channel: C,
    handler: Parameters<typeof subscribe<C>>[1],
  ) =>
    subscribe(channel, (frame) => {
      // The record check comes first, so a null frame is dropped instead of failing on the lookup.
      // A frame without a label is dropped as well, even for the main group.
      if (isRecord(frame) && frame['chatGroupId'] === group) handler(frame);
    });

  return {
    // The group's place in the argument list differs from channel to channel, so it has to be
    // checked against the contract when a method is added or changed.
    chatListCustomCommands: () => invoke(chat.listCustomCommands, group),
    chatGroupRelease: () => invoke(chat.groupRelease, group),
    captureUserKeyboardIntent,

    chatSend: (
      input: string,
      attachments: unknown,
      inputOrigin: InputOrigin,
      userIntent?: UserIntentToken,
      personaPromptId?: string,
      options: ChatSendOptions = {},
    ) => {
      const { pluginPromptId, sendRequestId, interrupt } = options;
      // Optional fields are added one by one, so an option that was not given leaves no key in the
      // request. For interrupt this holds for false too.
      const request: ChatSendRequest = { input, attachments, inputOrigin };
      if (personaPromptId) request.personaPromptId = personaPromptId;
      if (pluginPromptId) request.pluginPromptId = pluginPromptId;
      if (sendRequestId !== undefined) request.sendRequestId = sendRequestId;
      if (interrupt === true) request.interrupt = true;
      // One press of Enter may both stop the running turn and send what an app proposed.
      const needsGesture = inputOrigin === 'user-keyboard' || (inputOrigin === 'app-emitted' && interrupt === true);
      // The token is consumed only where the origin calls for it. A queued message therefore
      // leaves it usable for a later send and carries no userActivation field, while a second
      // typed send with the same token reports false.
      if (needsGesture) request.userActivation = consumeUserKeyboardIntent(userIntent);
      return invoke(chat.send, request, group);
    },
    chatGuide: (input: string, userIntent?: UserIntentToken, appSource?: unknown) =>
      invoke(chat.guide, input, group, appSource ? { inputOrigin: 'app-emitted', appSource } : spentProof(userIntent)),
    chatAbort: () => invoke(chat.abort, group),

    // Options come first on this channel, so when they are missing an undefined keeps the group in
    // second place.
    chatNew: (options?: { projectRoot?: string }) => invoke(chat.new, options, group),
    chatSessions: (query?: unknown) => invoke(chat.sessions, query),
    chatGetHistory: () => invoke(chat.getHistory, group),
    chatMainActiveState: () => invoke(chat.mainActiveState),
    // Addressed by session id alone, so the message is the same from any pane. Resuming passes the
    // group as well.
    chatSessionHistory: (sessionId: string) => invoke(chat.sessionHistory, sessionId),
    chatSessionResume: (sessionId: string) => invoke(chat.sessionResume, sessionId, group),
    chatSessionUpdate: (change: ArgsOf<typeof chat.sessionUpdate>[0]) => invoke(chat.sessionUpdate, change),
    chatSessionDelete: (sessionId: string) => invoke(chat.sessionDelete, { sessionId }),

    // The token is turned into its proof in the same step that sends, and the proof goes last,
    // after the group.
    chatEditResend: (messageId: string, newText: string, userIntent: UserIntentToken) =>
      invoke(chat.editResend, messageId, newText, group, spentProof(userIntent)),
    chatRewindTo: (messageId: string, mode: RewindMode = 'conversation') =>
      invoke(chat.rewindTo, messageId, group, mode),
    chatGetTurnReview: (expectedSessionId: string) => invoke(chat.getTurnReview, expectedSessionId, group),
    chatFork: (messageId: string) => invoke(chat.fork, messageId, group),
    chatRetryEffort: (options: unknown, userIntent: UserIntentToken) =>
      invoke(chat.retryEffort, options, group, spentProof(userIntent)),
    // Accepts either a branch continuation or a keyboard token. The first test guards the in
    // operator, which throws on undefined. Without any authority the call still goes out, with a
    // proof whose userActivation is false, and the decision is left to the receiver.
    chatContinueLastUser: (sessionId: string, authority?: UserIntentToken | { branchContinuation: unknown }) =>
      invoke(
        chat.continueLastUser,
        authority && 'branchContinuation' in authority
          ? { sessionId, branchContinuation: authority.branchContinuation }
          : { sessionId, intent: spentProof(authority) },
        group,
      ),

    /** Without an id it is the loaded conversation. */
    chatExport: (format: ChatExportFormat, sessionId?: string) => invoke(chat.export, format, sessionId),
    chatImport: () => invoke(chat.import),
    // The group comes before the focus here, the reverse of chatNew, so a missing focus simply
    // ends the list as undefined.
    chatCompact: (focus?: string) => invoke(chat.compact, group, focus),

    chatEnterCheckpointView: (sessionId: string, compactNum: number) =>
      invoke(chat.enterCheckpointView, { sessionId, compactNum }, group),
    chatExitCheckpointView: () => invoke(chat.exitCheckpointView, group),
    // The proof travels inside the payload as intent, not as an argument of its own as in
    // chatEditResend.
    chatBranchFromCheckpoint: (sessionId: string, compactNum: number, userIntent: UserIntentToken) =>
      invoke(chat.branchFromCheckpoint, { sessionId, compactNum, intent: spentProof(userIntent) }, group),

    chatListShellTasks: (expectedSessionId: string) => invoke(chat.listShellTasks, group, expectedSessionId),
    // The type does not tie shellId to the action; a call without one sends undefined in the last
    // place.
    chatControlShellTask: (expectedSessionId: string, action: 'background' | 'stop', shellId?: string) =>
      invoke(chat.controlShellTask, group, expectedSessionId, action, shellId),
    chatGetVerbatimToolResult: (sessionId: string, toolUseId: string) =>
      invoke(chat.getVerbatimToolResult, { sessionId, toolUseId }, group),
    chatGetSubAgentTranscript: (request: ArgsOf<typeof chat.getSubAgentTranscript>[0]) =>
      invoke(chat.getSubAgentTranscript, request, group),
    chatGetWriteDiff: (sessionId: string, toolUseId: string) => invoke(chat.getWriteDiff, { sessionId, toolUseId }),

    starredList: () => invoke(starred.list),
    starredAdd: (entry: ArgsOf<typeof starred.add>[0]) => invoke(starred.add, entry),
    // Only the id is required by the type, but the entry is passed on as it is, so further fields
    // of a whole message would travel along.
    starredRemove: (entry: Pick<StarredMessage, 'id'>) => invoke(starred.remove, entry),

    // The handler's type follows the channel's payload, and the returned function ends this one
    // subscription.
    onChatStream: (handler: Parameters<typeof subscribeForChatGroup<typeof chat.stream>>[1]) =>
      subscribeForChatGroup(chat.stream, handler),
    onChatFallback: (handler: Parameters<typeof subscribeForChatGroup<typeof chat.fallback>>[1]) =>
      subscribeForChatGroup(chat.fallback, handler),

    listPluginCards: () => invoke(plugins.cards),
    plugins: { getPerfStats: () => invoke(plugins.perfStats) },
    getUsageRange: (range: ArgsOf<typeof usage.range>[0]) => invoke(usage.range, range),
    exportUsageCsv: (rows: object[]) => invoke(usage.exportCsv, rows),
  };
}

/**
 * Derived from the builder, so a method added there appears in this type without a second edit.
 */
export type ChatGroupSurface = ReturnType<typeof buildSurfaceForChatGroup>;

/**
 * The main group's methods sit at the top level. chatGroup builds a fresh surface on each call and
 * keeps none, so callers who want the same object again must hold on to it.
 */
export const buildPublicSurface = (channels: Channels) => ({
  ...buildSurfaceForChatGroup(channels, MAIN_CHAT_GROUP_ID),
  chatGroup: (chatGroupId: string): ChatGroupSurface => buildSurfaceForChatGroup(channels, chatGroupId),
});

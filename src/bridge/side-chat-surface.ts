/*
 * Turns a page's side chat calls into requests on the sidechat channels and connects handlers to
 * its two event channels. Most methods only forward their arguments; send builds its request field
 * by field and settles there who is named as the writer. A token that the page captured earlier is
 * spent in that step, so the request carries a boolean and not the token.
 */
import type { ArgsOf, PayloadOf } from '../contract/channel-map.ts';
import { CHANNELS } from '../contract/app-contract.ts';
import type { PaneSurface, SideChatSendRequest } from '../contract/types/side-chat.ts';
import type { Channels } from './channels.ts';
import { consumeUserKeyboardIntent, type UserIntentToken } from './user-intent.ts';

const { sidechat } = CHANNELS;

export interface SideChatOrigin {
  inputOrigin: 'user-keyboard' | 'queue-auto';
  /**
   * May be absent even for user-keyboard; the request then says userActivation false.
   */
  userIntent?: UserIntentToken;
}

/** Conversations beside the chats of the panes. All of them share one stream: a frame tells by its ids whose it is. */
export const sideChatSurface = ({ invoke, subscribe }: Channels) => ({
  send: (
    input: string,
    attachments: readonly unknown[],
    originSessionId: string | undefined,
    sendRequestId?: string,
    surface?: PaneSurface,
    sessionId?: string,
    origin?: SideChatOrigin,
  ) => {
    // Starts as queue-auto, so a caller that gives no origin never claims that a person typed the
    // text. originSessionId gets its key even when undefined, while the optional fields below get
    // one only when they hold a value.
    const request: SideChatSendRequest = { input, attachments, originSessionId, inputOrigin: 'queue-auto' };
    if (sendRequestId !== undefined) request.sendRequestId = sendRequestId;
    if (surface !== undefined) request.surface = surface;
    if (sessionId !== undefined) request.sessionId = sessionId;
    if (origin?.inputOrigin === 'user-keyboard') {
      request.inputOrigin = 'user-keyboard';
      // The token is spent before the request leaves. A second send with the same origin therefore
      // still says user-keyboard, but with userActivation false. A refused token does not stop the
      // send here.
      request.userActivation = consumeUserKeyboardIntent(origin.userIntent);
    }
    return invoke(sidechat.send, request);
  },
  new: () => invoke(sidechat.new),
  load: (sessionId: string) => invoke(sidechat.load, sessionId),
  abort: (sendRequestId: string) => invoke(sidechat.abort, { sendRequestId }),
  paneHistory: (tabId: string) => invoke(sidechat.paneHistory, { tabId }),
  endPaneChat: (tabId: string, reason: string) => invoke(sidechat.endPaneChat, { tabId, reason }),
  listShellTasks: (expectedSessionId: string) => invoke(sidechat.listShellTasks, expectedSessionId),
  controlShellTask: (expectedSessionId: string, action: 'background' | 'stop', shellId?: string) =>
    invoke(sidechat.controlShellTask, expectedSessionId, action, shellId),
  getSubAgentTranscript: (request: ArgsOf<typeof sidechat.getSubAgentTranscript>[0]) =>
    invoke(sidechat.getSubAgentTranscript, request),
  onStream: (handler: (frame: PayloadOf<typeof sidechat.stream>) => void) => subscribe(sidechat.stream, handler),
  onFallback: (handler: (notice: PayloadOf<typeof sidechat.fallback>) => void) => subscribe(sidechat.fallback, handler),
});

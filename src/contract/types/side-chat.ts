// Channels of side chats: the one beside a workspace, and those that belong to a page or terminal of a pane.
import type { ChatFallbackNotice, ChatStreamFrame } from '../../shared/chat-stream-frame.ts';
import type { TranscriptDisplayMessage } from '../../shared/transcript-display-message.ts';
import type { CHANNELS } from '../channels.ts';
import type { IpcResult } from '../ipc-result.ts';
import type { ShellTask } from './chat.ts';

/** The page or terminal that a side chat belongs to. */
export interface PaneSurface {
  kind: 'browser' | 'terminal';
  tabId: string;
}

export interface SideChatSendRequest {
  input: string;
  attachments: readonly unknown[];
  /** The conversation that the side chat was opened from. */
  originSessionId: string | undefined;
  sendRequestId?: string;
  surface?: PaneSurface;
  sessionId?: string;
  inputOrigin: 'user-keyboard' | 'queue-auto';
  userActivation?: boolean;
}

declare module '../channel-map.ts' {
  interface RequestMap {
    /** Answers when the turn is over. That it was read tells the stream. */
    [CHANNELS.sidechat.send]: {
      args: [request: SideChatSendRequest];
      answer: IpcResult<{ result: { stopReason?: string } }, { systemNotice: string; paneTabId: string }>;
    };
    [CHANNELS.sidechat.new]: { args: []; answer: IpcResult<{ sessionId: string }> };
    [CHANNELS.sidechat.load]: {
      args: [sessionId: string];
      answer: IpcResult<{ messages: TranscriptDisplayMessage[] }>;
    };
    [CHANNELS.sidechat.abort]: { args: [request: { sendRequestId: string }]; answer: IpcResult };
    [CHANNELS.sidechat.paneHistory]: {
      args: [request: { tabId: string }];
      answer: IpcResult<{ sessionId: string | null; messages: TranscriptDisplayMessage[] }>;
    };
    [CHANNELS.sidechat.endPaneChat]: {
      args: [request: { tabId: string; reason: string }];
      answer: IpcResult<{ sessionId: string | null }>;
    };
    [CHANNELS.sidechat.listShellTasks]: { args: [expectedSessionId: string]; answer: ShellTask[] };
    [CHANNELS.sidechat.controlShellTask]: {
      args: [expectedSessionId: string, action: 'background' | 'stop', shellId: string | undefined];
      answer: IpcResult;
    };
    [CHANNELS.sidechat.getSubAgentTranscript]: {
      args: [request: { originSessionId: string; childSessionId: string }];
      answer: IpcResult<{ [field: string]: unknown }>;
    };
  }
  interface EventMap {
    [CHANNELS.sidechat.stream]: ChatStreamFrame;
    [CHANNELS.sidechat.fallback]: ChatFallbackNotice;
  }
}

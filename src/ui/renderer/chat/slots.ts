import type { AskUserQuestionRequest } from '../../../shared/ask-user-question.ts';
import type { ToolRow } from '../../../shared/transcript-entries.ts';
import type { Slot, ViewSlot } from '../shell/slots.ts';
import type { PaneStores } from './pane/pane-stores.ts';

// The places of a chat pane that features fill. Each view reads the state of its pane by `chatGroupId`.
export interface ChatSlotProps {
  chatGroupId: string;
}

// What a feature shows under a finished call of a tool, such as the routine that it scheduled. The first view whose
// `match` takes the call draws it.
export interface ToolViewSlot extends ViewSlot<{ tool: ToolRow; sessionId: string | undefined }> {
  match: (tool: ToolRow) => boolean;
}

export interface ComposerMenuSlot extends Slot {
  titleKey: string;
  view: ViewSlot<ChatSlotProps & { close: () => void }>['view'];
}

export interface StatusRowSlot extends ViewSlot<ChatSlotProps> {
  side: 'start' | 'end';
}

export interface SidePanelSlotProps extends ChatSlotProps {
  pane: PaneStores;
  open: boolean;
}

// Open questions of the agent, the oldest first. Main and side chats show them in the same way.
export interface QuestionDockProps {
  requests: readonly AskUserQuestionRequest[];
  onResolved: (requestId: string) => void;
}

export interface ChatSlots {
  /** One. */
  questionDock: ViewSlot<QuestionDockProps>;
  /** One: what the agent may not do without the user's answer. */
  approvalDock: ViewSlot<ChatSlotProps>;
  toolViews: ToolViewSlot;
  composerAbove: ViewSlot<ChatSlotProps>;
  composerMenus: ComposerMenuSlot;
  statusRow: StatusRowSlot;
  /** Stands beside the chat, also while it is closed. */
  sidePanel: ViewSlot<SidePanelSlotProps>;
}

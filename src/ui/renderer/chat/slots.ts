import type { Slot, ViewSlot } from '../shell/slots.ts';

// The places of a chat pane that features fill. Each view reads the state of its pane by `chatGroupId`.
export interface ChatSlotProps {
  chatGroupId: string;
}

// `key` is the kind of the transcript entry that the view draws.
export type EntryViewSlot = ViewSlot<ChatSlotProps & { entry: { kind: string } }>;

export interface ToolCallFacts {
  toolName: string;
  input: unknown;
}

// The first view whose `match` takes the call draws it; a call that none takes is a plain row.
export interface ToolViewSlot extends ViewSlot<ChatSlotProps & { call: ToolCallFacts }> {
  match: (call: ToolCallFacts) => boolean;
}

export interface ComposerMenuSlot extends Slot {
  titleKey: string;
  view: ViewSlot<ChatSlotProps & { close: () => void }>['view'];
}

export interface StatusRowSlot extends ViewSlot<ChatSlotProps> {
  side: 'start' | 'end';
}

export interface ChatSlots {
  entryViews: EntryViewSlot;
  toolViews: ToolViewSlot;
  composerAbove: ViewSlot<ChatSlotProps>;
  composerMenus: ComposerMenuSlot;
  statusRow: StatusRowSlot;
  sidePanel: ViewSlot<ChatSlotProps>;
}

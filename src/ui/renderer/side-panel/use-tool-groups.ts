import { useMemo } from 'react';
import type { ToolGroupEntry, TranscriptEntries } from '../../../shared/transcript-entries.ts';
import type { ChatController } from '../chat/state/chat-controller.ts';
import { useChatValue } from '../chat/state/use-chat-state.ts';

/** The calls of a conversation: the same list as long as no call changes, however much text streams in. */
export function useToolGroups(chat: ChatController): readonly ToolGroupEntry[] {
  const select = useMemo(() => {
    let seen: TranscriptEntries | undefined;
    let groups: readonly ToolGroupEntry[] = [];
    return (entries: TranscriptEntries) => {
      if (entries === seen) return groups;
      seen = entries;
      const next = entries.filter((entry) => entry.kind === 'tool_group');
      const isSame = next.length === groups.length && next.every((group, index) => group === groups[index]);
      if (!isSame) groups = next;
      return groups;
    };
  }, []);
  return useChatValue(chat, (state) => select(state.entries));
}

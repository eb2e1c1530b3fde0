import { RetainedChatState } from '../../chat/state/retained-chat-state.ts';
import type { SidePanelStore } from '../side-panel-store.ts';

const runtimes = new WeakMap<SidePanelStore, RetainedChatState>();

/** The side chat of a panel goes on while another tab is shown. */
export function useSideChatRuntime(panel: SidePanelStore): RetainedChatState {
  const known = runtimes.get(panel) ?? new RetainedChatState(true);
  runtimes.set(panel, known);
  return known;
}

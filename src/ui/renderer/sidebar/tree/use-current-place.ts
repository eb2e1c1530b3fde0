import { useChatTile } from '../../shell/use-chat-tile.ts';
import { usePaneLayout } from '../../shell/panes/pane-layout.ts';

/** What the pane in use shows: a conversation, or a view with perhaps a page or terminal in it. */
export function useCurrentPlace(): { view: string; surface: string | undefined; sessionId: string | undefined } {
  const { focusedId, contentById } = usePaneLayout();
  const { view = 'home', surface } = contentById.get(focusedId) ?? {};
  const tile = useChatTile(focusedId);
  return { view, surface, sessionId: view === 'home' ? tile?.sessionId : undefined };
}

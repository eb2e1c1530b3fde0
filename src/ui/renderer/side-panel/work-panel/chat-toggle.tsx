/*
 * Renders a button that flips the open flag of the chat kept under a tab id. It reads the flag
 * with usePaneChat and writes it through the paneChats service, so the work panel, which reads the
 * same entry, follows without being told by the button.
 */
import { useI18n } from '../../i18n-provider.tsx';
import { Button } from '../../kit/button.tsx';
import { Icon } from '../../kit/icon.tsx';
import { useWindowService } from '../../shell/window-services.ts';
import { usePaneChat } from './pane-chats.ts';

/** Opens the chat about a page or a terminal, and closes it. */
export function PaneChatToggle({ kind, tabId }: { kind: 'browser' | 'terminal'; tabId: string }) {
  const { t } = useI18n();
  const { update } = useWindowService('paneChats');
  const { open } = usePaneChat(tabId);
  const closed = kind === 'terminal' ? 'mainPanels.chatWithTerminal' : 'mainPanels.chatWithPage';
  // The kind matters only while the chat is closed.
  const label = t(open ? 'mainPanels.closeChat' : closed);
  return (
    <Button
      variant="ghost"
      className="size-7! px-0! text-muted-foreground hover:text-foreground aria-pressed:text-foreground"
      data-testid="pane-action-surface.chat"
      aria-label={label}
      title={label}
      aria-pressed={open}
      onClick={() => update(tabId, { open: !open })}
    >
      <Icon name="panelRight" />
    </Button>
  );
}

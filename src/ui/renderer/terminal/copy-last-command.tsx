/*
 * Copies a command of this terminal, with its output, to the clipboard as a message attachment. A
 * click finds the tab's session, lists its blocks, fetches one of them in full and formats it. If
 * a step yields nothing, the clipboard is left alone and the button keeps its look.
 */
import { useCopyToClipboard } from '../hooks/use-copy-to-clipboard.ts';
import { useI18n } from '../i18n-provider.tsx';
import { Button } from '../kit/button.tsx';
import { Icon } from '../kit/icon.tsx';
import { useWindowService } from '../shell/window-services.ts';
import { formatTerminalBlockAttachment } from '../terminal-review/terminal-block-attachment.ts';

/** An agent reads nothing of the user's terminals. What it shall know of one, the user copies here and pastes there. */
export function CopyLastCommand({ tabId, label }: { tabId: string; label: string }) {
  const { t } = useI18n();
  const { terminal: api } = useWindowService('api');
  const terminals = useWindowService('terminalTabs');
  const { copy, copied } = useCopyToClipboard();
  const copyBlock = async () => {
    const session = terminals.sessionOf(tabId);
    if (!session) return;
    const list = await api.listBlocks(session);
    // Blocks with an empty command are passed over; the first other one in the list's order is
    // taken.
    const last = list.ok ? list.blocks.find(({ command }) => command !== '') : undefined;
    const found = last && (await api.getBlock(session, last.id));
    if (found?.ok) await copy(formatTerminalBlockAttachment(found.block, { label, id: tabId }, t));
  };
  // The label and the icon both follow copied, which confirms the copy.
  const text = t(copied ? 'terminalPane.copied' : 'terminalPane.copyLast');
  return (
    <Button
      variant="ghost"
      className="size-7! px-0! text-muted-foreground hover:text-foreground"
      data-testid="terminal-copy-last"
      aria-label={text}
      title={text}
      onClick={() => void copyBlock()}
    >
      <Icon name={copied ? 'check' : 'copy'} />
    </Button>
  );
}

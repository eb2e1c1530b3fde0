/*
 * Draws the buttons of one pane and passes their clicks on to the pane layout. The layout's state
 * decides which buttons appear, so nothing is kept here.
 */
import { MAIN_CHAT_GROUP_ID } from '../../../../contract/app-contract.ts';
import { labelWithShortcut } from '../../hooks/shortcut-store.ts';
import { useI18n } from '../../i18n-provider.tsx';
import { Button } from '../../kit/button.tsx';
import { Icon, type IconName } from '../../kit/icon.tsx';
import { CHAT, usePaneLayout } from './pane-layout.ts';
import type { PaneAxis } from './pane-tree.ts';
import { useWindowService } from '../window-services.ts';

// The buttons that every pane has.
export function PaneControls({ paneId }: { paneId: string }) {
  const { t } = useI18n();
  const layout = useWindowService('paneLayout');
  // Taken off its service and called alone, so it must not rely on `this`.
  const notify = useWindowService('surfaceCommands').notify;
  const { canSplit, closable, canMaximize, maximizedId, contentById } = usePaneLayout();
  // Returns the click handler for an axis. `canSplit` decides whether the buttons are there at
  // all, while `splitFits` is asked at the click, for the room there is then. Too little room
  // gives a message and leaves the layout as it is.
  const split = (axis: PaneAxis) => () => {
    if (layout.splitFits(paneId, axis)) layout.split(paneId, axis);
    else notify('app.newPaneNoRoom');
  };
  // The main chat pane gets no close button, even when the layout is closable. Maximize and
  // restore are one button with one call; `maximizedId` only changes its icon and label.
  return (
    <>
      {(contentById.get(paneId) ?? CHAT).view !== 'home' && (
        <PaneButton
          id="pane-back-to-chat"
          icon="message"
          label={t('pane.backToChat')}
          onClick={() => layout.setPaneContent(paneId, CHAT)}
        />
      )}
      {canSplit && (
        <>
          <PaneButton id="pane-split-row" icon="splitColumns" label={t('pane.splitRight')} onClick={split('row')} />
          <PaneButton id="pane-split-column" icon="splitRows" label={t('pane.splitDown')} onClick={split('column')} />
        </>
      )}
      {canMaximize && (
        <PaneButton
          id="pane-maximize"
          icon={maximizedId ? 'minimize' : 'maximize'}
          label={labelWithShortcut(t(maximizedId ? 'pane.restore' : 'pane.maximize'), 'pane.toggleMaximize')}
          onClick={() => layout.toggleMaximize(paneId)}
        />
      )}
      {closable && paneId !== MAIN_CHAT_GROUP_ID && (
        <PaneButton id="pane-close" icon="close" label={t('pane.close')} onClick={() => layout.close(paneId)} />
      )}
    </>
  );
}

interface PaneButtonProps {
  id: string;
  icon: IconName;
  label: string;
  onClick: () => void;
}

/**
 * The icon has no text, so the label serves as both accessible name and tooltip. The test id is
 * the same in every pane, so a lookup has to start from one pane's cell.
 */
function PaneButton({ id, icon, label, onClick }: PaneButtonProps) {
  return (
    <Button
      variant="ghost"
      className="size-7! px-0! text-muted-foreground hover:text-foreground"
      data-testid={id}
      aria-label={label}
      title={label}
      onClick={onClick}
    >
      <Icon name={icon} />
    </Button>
  );
}

/*
 * Puts a terminal tab into a pane: it looks up the tab's surface, then frames the shell view with
 * a header, actions and a work panel. The folder the shell is in comes from the review snapshot
 * and feeds the header, the panel and the folder stored for the next start. The shell view stands
 * inside the mount guard, which hands it its purpose. Requests to reveal changes arrive through
 * the review store and open the panel of this tab.
 */
import { useEffect } from 'react';
import { isPathWithin } from '../../../shared/path-within.ts';
import { useNarrowWidth } from '../hooks/element-size.ts';
import { useI18n } from '../i18n-provider.tsx';
import { Button } from '../kit/button.tsx';
import { EmptyState } from '../kit/empty-state.tsx';
import { Icon } from '../kit/icon.tsx';
import { type MainSurface, useMainSurfaces } from '../shell/surfaces/main-surfaces.ts';
import { usePane } from '../shell/panes/pane-context.ts';
import { PaneFrame } from '../shell/panes/pane-frame.tsx';
import { PtyTerminalMountGuard } from '../shell/pty-terminal-mount-guard.tsx';
import type { MainViewProps } from '../shell/slots.ts';
import { useWindowService } from '../shell/window-services.ts';
import { PaneChatToggle } from '../side-panel/work-panel/chat-toggle.tsx';
import { PaneWorkPanel } from '../side-panel/work-panel/pane-work-panel.tsx';
import { useTerminalFileReview } from '../terminal-review/terminal-file-reviews.ts';
import { shortPath, TerminalPaneHeader } from '../terminal-review/terminal-pane-header.tsx';
import { TerminalReviewBadge } from '../terminal-review/terminal-review-badge.tsx';
import { CopyLastCommand } from './copy-last-command.tsx';
import { PtyTerminalView } from './pty-terminal-view.tsx';

/** Below them the header has no room for the folder. */
const HEADER_WIDTHS = { enter: 560, exit: 600 };

/** A terminal of the user in a pane. */
export default function TerminalPane({ surface: tabId, ...props }: MainViewProps) {
  const { t } = useI18n();
  // A pane can still name a tab that is no longer among the surfaces; it then gets the empty state
  // below.
  const surface = useMainSurfaces().find((open) => open.tabId === tabId);
  // The key gives each tab its own instance, so a pane that switches terminals carries no state or
  // effects over.
  if (surface) return <OpenTerminal key={tabId} surface={surface} {...props} />;
  return (
    <PaneFrame title={t('sidebar.view.terminal')} icon="terminal">
      <EmptyState title={t('terminalPane.gone')} />
    </PaneFrame>
  );
}

function OpenTerminal({ surface, paneId, focused }: { surface: MainSurface } & Omit<MainViewProps, 'surface'>) {
  const { t } = useI18n();
  const commands = useWindowService('surfaceCommands');
  const surfaces = useWindowService('mainSurfaces');
  const { tabId, ordinal, cwd, projectRoot } = surface;
  const title = `${t('sidebar.view.terminal')} ${ordinal}`;
  const reviews = useWindowService('terminalFileReviews');
  // Without a review for the tab there is no snapshot and nothing to reveal, and the count of
  // changes is 0.
  const { snapshot, reveal, changed = 0 } = useTerminalFileReview(tabId) ?? {};
  const paneChats = useWindowService('paneChats');
  // The most current source wins: the folder the snapshot reports, then the stored one, then the
  // project root. A shell started in `/p` that has moved to `/p/src` gives `/p/src`.
  const place = snapshot?.cwd ?? cwd ?? projectRoot;
  const { isNarrow } = useNarrowWidth(usePane().tile, HEADER_WIDTHS);
  // Made once and placed in one of two spots: in the header when there is room, in a row of its
  // own above the terminal when the pane is narrow.
  const badge = <TerminalReviewBadge tabId={tabId} />;
  // Shared by the button in the header and the one in the notice that follows the end of a shell.
  const close = () => commands.close(tabId);
  // The effect depends on the token and not on `reveal`, so a new object with the same token does
  // not run it again.
  const token = reveal?.token;
  useEffect(() => {
    // The panel opens only if `takeReveal` agrees. The comparison with undefined lets a token of 0
    // count.
    if (token !== undefined && reviews.takeReveal(token)) paneChats.update(tabId, { open: true, tab: 'changes' });
  }, [reviews, paneChats, tabId, token]);
  // The next start of the application begins where the user was, as long as that is in the project.
  useEffect(() => {
    // With the project in `/p`, a move to `/p/src` is stored, but one to `/tmp` is not, and the
    // folder stored before stays.
    if (isPathWithin(projectRoot, place)) surfaces.setCwd(tabId, place);
  }, [surfaces, tabId, projectRoot, place]);
  // The shell view gets the stored folder and not `place`, since `cwd` matters only when a shell
  // has to be started. `place` is for what is shown around it.
  return (
    <PaneFrame
      title={title}
      icon="terminal"
      meta={
        <TerminalPaneHeader
          access={{ chip: t('terminalPane.host'), about: [t('terminalPane.hostAbout')] }}
          {...(!isNarrow && { inline: { cwd: place }, blockActions: badge })}
        />
      }
      actions={
        <>
          <CopyLastCommand tabId={tabId} label={title} />
          <Button
            variant="ghost"
            className="size-7! px-0! text-muted-foreground hover:text-foreground"
            data-testid="terminal-end"
            aria-label={t('sidebar.closeTerminalEnding')}
            title={t('sidebar.closeTerminalEnding')}
            onClick={close}
          >
            <Icon name="delete" />
          </Button>
        </>
      }
      trailing={<PaneChatToggle kind="terminal" tabId={tabId} />}
    >
      <div className="flex size-full flex-col">
        {isNarrow && <div className="flex shrink-0 px-1.5 pb-1 empty:hidden">{badge}</div>}
        <div className="min-h-0 flex-1">
          <PtyTerminalMountGuard tabId={tabId} location={`pane:${paneId}`}>
            {(purpose) => (
              <PtyTerminalView
                {...{ tabId, purpose, projectRoot }}
                label={title}
                cwd={cwd ?? projectRoot}
                focused={focused}
                onClose={close}
              />
            )}
          </PtyTerminalMountGuard>
        </div>
      </div>
      <PaneWorkPanel
        surface={{ kind: 'terminal', tabId, name: title, detail: shortPath(place), detailTitle: place }}
        changesTab={changed}
      />
    </PaneFrame>
  );
}

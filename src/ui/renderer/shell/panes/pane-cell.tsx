/*
 * Renders one pane, in which the chat slot stays mounted and wraps whatever the pane shows. The
 * chat passes its parts to a render function, which returns either the main view or a frame filled
 * with those parts, so changing the view does not unmount the chat. Views learn about their pane
 * through the context. A pointer press or a focus event inside the cell makes it the focused pane.
 */
import {
  memo,
  type ReactNode,
  Suspense,
  useEffect,
  useEffectEvent,
  useMemo,
  useState,
  useSyncExternalStore,
} from 'react';
import { useI18n } from '../../i18n-provider.tsx';
import { EmptyState } from '../../kit/empty-state.tsx';
import { ErrorBoundary } from '../../kit/error-boundary.tsx';
import { Spinner } from '../../kit/spinner.tsx';
import { PaneContext } from './pane-context.ts';
import { PaneFrame } from './pane-frame.tsx';
import { usePaneLayout } from './pane-layout.ts';
import { useSlots } from '../slot-lists.ts';
import type { ChatPaneParts, MainViewProps } from '../slots.ts';
import { useChatTile } from '../use-chat-tile.ts';
import { useWindowService } from '../window-services.ts';

interface PaneCellProps {
  paneId: string;
  view: string;
  surface: string | undefined;
  focused: boolean;
  hidden: boolean;
  panelOpen: boolean;
  thumbnailOpen: boolean;
}

// One pane: its chat, which lives on behind whatever else the pane shows.
export const PaneCell = memo(function PaneCell(props: PaneCellProps) {
  const { paneId, view, surface, focused, hidden, panelOpen, thumbnailOpen } = props;
  const layout = useWindowService('paneLayout');
  const conversations = useWindowService('conversationActions');
  // The snapshot must stay the same object until something changes, or React would render again
  // and again.
  const reveals = useSyncExternalStore(conversations.subscribe, conversations.getSnapshot);
  // Only the first entry of the slot is used. Without one, the pane shows its main view or the
  // notice that the view is unavailable.
  const [chatPane] = useSlots('chatPane');
  // Both elements are null in the first render; being state, they reach the context's readers
  // through a new render once mounted.
  const [tile, setTile] = useState<HTMLElement | null>(null);
  const [panel, setPanel] = useState<HTMLElement | null>(null);
  // A new object at each render would draw every reader of the context anew.
  const pane = useMemo(() => ({ paneId, focused, tile, panel }), [paneId, focused, tile, panel]);
  const atHome = view === 'home';
  // Bound to the capture phase, so the pane is focused before a handler inside it runs, even one
  // that stops the event.
  const work = () => layout.focus(paneId);
  // False at home, which lets the `||` below fall through to the chat frame.
  const mainView = !atHome && (
    <MainView viewKey={view} paneId={paneId} focused={focused} {...(surface && { surface })} />
  );
  return (
    <PaneContext value={pane}>
      <div ref={setTile} className="relative flex size-full" onPointerDownCapture={work} onFocusCapture={work}>
        <div className="min-w-0 flex-1">
          <ErrorBoundary boundaryName={`pane:${paneId}`} onReset={() => {}}>
            <Suspense>
              {chatPane ? (
                <chatPane.view
                  chatGroupId={paneId}
                  panelOpen={panelOpen}
                  onSidePanelOpenChange={(open) => layout.setPanelOpen(paneId, open)}
                  thumbnailOpen={thumbnailOpen}
                  onThumbnailOpenChange={(open) => layout.setThumbnailOpen(paneId, open)}
                  focused={focused}
                  hidden={hidden || !atHome}
                  paneHidden={hidden}
                  revealMessage={reveals.get(paneId)}
                  onMessageRevealHandled={conversations.revealHandled}
                >
                  {(parts) => mainView || <ChatFrame paneId={paneId} {...parts} />}
                </chatPane.view>
              ) : (
                mainView || <Unavailable />
              )}
            </Suspense>
          </ErrorBoundary>
        </div>
        <div ref={setPanel} className="contents" />
      </div>
    </PaneContext>
  );
});

function ChatFrame(props: ChatPaneParts & { paneId: string }) {
  const { paneId, title, titleAccessory, actions, trailing, content, settle } = props;
  const { t } = useI18n();
  useSettling(paneId, settle);
  // A pane without a chat tile counts as not working.
  const working = useChatTile(paneId)?.streaming ?? false;
  return (
    <PaneFrame
      title={title ?? t('mainToolbar.newChat')}
      status={<AgentStatus working={working} />}
      titleAccessory={titleAccessory}
      actions={actions}
      trailing={trailing}
    >
      {content}
    </PaneFrame>
  );
}

/** Tells the chat that it has another size, or is on screen again. */
function useSettling(paneId: string, settle: (() => void) | undefined): void {
  const pane = usePaneLayout().panes.find(({ id }) => id === paneId);
  // The box as text, such as "0 0 50 100", lets the effect compare by value, so a new box object
  // with equal numbers does not run it. A hidden pane gives undefined; when it is shown again the
  // text returns and the chat settles even if its size is unchanged.
  const place = pane && !pane.hidden ? Object.values(pane.box).join(' ') : undefined;
  // Calls the latest `settle` without making it a dependency, so a new function alone triggers
  // nothing.
  const settleNow = useEffectEvent(() => settle?.());
  useEffect(() => {
    if (place !== undefined) settleNow();
  }, [place]);
}

/**
 * The outer element stays in place when idle and is only hidden; the spinner is mounted only while
 * the agent works.
 */
function AgentStatus({ working }: { working: boolean }): ReactNode {
  const { t } = useI18n();
  return (
    <span data-testid="pane-agent-status" data-working={working} className={working ? 'flex' : 'hidden'}>
      {working && (
        <>
          <Spinner size={12} />
          <span className="sr-only">{t('pane.agentWorking')}</span>
        </>
      )}
    </span>
  );
}

function MainView(props: MainViewProps) {
  const { t } = useI18n();
  const views = useSlots('mainViews');
  const { viewKey } = props;
  // The exact key wins; otherwise the part before the first colon is looked up, so `a:b:c` can be
  // served by a slot with the key `a`.
  const slot = views.find(({ key }) => key === viewKey) ?? views.find(({ key }) => key === viewKey.split(':')[0]);
  if (!slot) return <Unavailable />;
  // View key and surface form the React key: a change of either mounts a new boundary, so no error
  // or view state carries over.
  const view = (
    <ErrorBoundary key={`${viewKey} ${props.surface}`} boundaryName={viewKey} onReset={() => {}}>
      <Suspense>
        <slot.view {...props} />
      </Suspense>
    </ErrorBoundary>
  );
  // Such a slot is returned bare, since a second frame would repeat the header.
  if (slot.ownFrame) return view;
  return (
    <PaneFrame title={t(slot.titleKey)} icon={slot.icon}>
      {view}
    </PaneFrame>
  );
}

function Unavailable() {
  const { t } = useI18n();
  return (
    <PaneFrame title="Qor">
      <EmptyState className="size-full justify-center" align="center" title={t('pane.viewUnavailable')} />
    </PaneFrame>
  );
}

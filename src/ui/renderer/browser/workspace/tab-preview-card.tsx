/*
 * Draws one tab as a list item with its icon, name, address and a picture of the page, pressable
 * when onOpen is given. The card registers its element with the window's tabThumbnails service
 * while some of it is on screen in a visible window, and each picture arrives through a callback
 * that sets state. Scrolling away, hiding the window or unmounting ends the registration and drops
 * the picture, so an unseen card asks for no captures and an old picture does not linger.
 */
import { useEffect, useRef, useState } from 'react';
import type { BrowserPreviewImage, BrowserWorkspaceTab } from '../../../../shared/browser-workspace.ts';
import { useI18n } from '../../i18n-provider.tsx';
import { Button } from '../../kit/button.tsx';
import { cn } from '../../kit/class-names.ts';
import { Icon } from '../../kit/icon.tsx';
import { useWindowService } from '../../shell/window-services.ts';
import { FaviconImage } from '../web-panel/favicon-image.tsx';
import { usePage } from '../web-panel/page-navigation.ts';

export interface TabPreviewCardProps {
  tab: BrowserWorkspaceTab;
  /**
   * While false, the element is not even observed, so the card holds no registration and no
   * picture.
   */
  visible: boolean;
  /** Who acts in the tab. */
  mode: string;
  /**
   * Changes the look and aria-pressed only together with onOpen; without it the state shows up in
   * data-active alone.
   */
  active?: boolean;
  onOpen?: () => void;
  onClose?: () => void;
}

/** A tab with a picture of its page, which follows the page while the card is on screen. */
export function TabPreviewCard({ tab, visible, mode, active = false, onOpen, onClose }: TabPreviewCardProps) {
  const { t } = useI18n();
  const card = useRef<HTMLLIElement>(null);
  const preview = useThumbnail(card, tab, visible);
  const { tabId, url, title } = tab;
  const { faviconDataUrl } = usePage(tabId);
  const name = title || url;
  // Shared by the pressable and the plain form below. The close button stays outside it, because
  // HTML does not allow a button inside a button.
  const content = (
    <>
      <span className="flex w-full items-center gap-1.5 pr-6">
        <FaviconImage source={faviconDataUrl} />
        <span title={url} className="truncate text-ui">
          {name}
        </span>
      </span>
      <span className="flex aspect-8/5 w-full items-center justify-center overflow-hidden rounded-code bg-muted">
        {preview && (
          <img
            src={preview.dataUrl}
            alt=""
            width={preview.width}
            height={preview.height}
            className="size-full object-cover object-top"
          />
        )}
      </span>
      <span className="flex w-full gap-2 text-meta text-muted-foreground">
        <span className="min-w-0 flex-1 truncate">{url}</span>
        <span className="shrink-0">{mode}</span>
      </span>
    </>
  );
  const look = 'flex w-full flex-col items-start gap-1 rounded-control border p-2 text-left';
  return (
    <li ref={card} data-tab-id={tabId} data-active={active} className="relative min-w-0">
      {onOpen ? (
        <button
          type="button"
          aria-label={name}
          aria-pressed={active}
          onClick={onOpen}
          className={cn(look, 'hover:bg-accent/60', active ? 'border-border-strong bg-accent' : 'border-border-subtle')}
        >
          {content}
        </button>
      ) : (
        <div className={cn(look, 'border-border-subtle')}>{content}</div>
      )}
      {onClose && (
        <Button
          variant="ghost"
          size="icon-xs"
          className="absolute! top-1 right-1 text-muted-foreground hover:text-foreground"
          aria-label={t('chatPreviewRail.closeTab')}
          title={t('chatPreviewRail.closeTab')}
          onClick={onClose}
        >
          <Icon name="close" />
        </Button>
      )}
    </li>
  );
}

function useThumbnail(
  card: React.RefObject<HTMLElement | null>,
  { tabId, documentGeneration }: BrowserWorkspaceTab,
  visible: boolean,
): BrowserPreviewImage | undefined {
  const thumbnails = useWindowService('tabThumbnails');
  const [preview, setPreview] = useState<BrowserPreviewImage>();
  // A new documentGeneration reruns this effect, so the picture of the previous document is
  // cleared before the new one is registered.
  useEffect(() => {
    const element = card.current;
    if (!visible || !element) return undefined;
    let intersects = false;
    let unregister: (() => void) | undefined;
    // Brings the registration in line with the current state. Both the observer and
    // visibilitychange call it, so it must tolerate repeated calls.
    const settle = () => {
      const isShown = intersects && element.isConnected && document.visibilityState === 'visible';
      // The ??= keeps a single registration however often the card is found to be shown. The
      // service may call setPreview before register returns, when it already holds a fresh
      // picture.
      if (isShown) return void (unregister ??= thumbnails.register(element, { tabId, documentGeneration }, setPreview));
      unregister?.();
      unregister = undefined;
      return setPreview(undefined);
    };
    const observer = new IntersectionObserver((entries) => {
      // Entries queue up in time order, so the last one is current. A ratio of 0, as when edges
      // merely touch, counts as off screen.
      intersects = (entries.at(-1)?.intersectionRatio ?? 0) > 0;
      settle();
    });
    observer.observe(element);
    document.addEventListener('visibilitychange', settle);
    return () => {
      observer.disconnect();
      document.removeEventListener('visibilitychange', settle);
      // With this false, settle takes its hidden branch, which unregisters and clears the picture.
      intersects = false;
      settle();
    };
  }, [card, thumbnails, tabId, documentGeneration, visible]);
  return preview;
}

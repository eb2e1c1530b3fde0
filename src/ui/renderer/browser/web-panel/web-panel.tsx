/*
 * Shows one web page under a bar with back, forward, reload, address and tools. The panel does not
 * hold the address: it comes in through navigation and surface, and a wish to go elsewhere goes
 * out through onNavigate. Typed text passes from AddressForm to submit, which either refuses it or
 * hands the resulting address to go; go and step both act inside runUserNavigation. The form keeps
 * only the draft of the user, and the panel only where an address was refused.
 */
import { type ReactNode, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { validateExternalUrl } from '../../../../shared/external-url.ts';
import { useI18n } from '../../i18n-provider.tsx';
import { Button, type ButtonProps } from '../../kit/button.tsx';
import { EmptyState } from '../../kit/empty-state.tsx';
import { Icon, type IconName } from '../../kit/icon.tsx';
import { Spinner } from '../../kit/spinner.tsx';
import type { QorApi } from '../../qor-api.ts';
import type { SurfaceLocation } from '../../shell/surfaces/surface-mounts.ts';
import { useWindowService } from '../../shell/window-services.ts';
import { BrowserControlToolbar } from '../control/browser-control-toolbar.tsx';
import { BrowserObservationStrip } from '../observation/observation-strip.tsx';
import { WebSurfaceSlot } from '../surfaces/web-surface-slot.tsx';
import type { SurfaceHandle } from '../tabs/browser-tab-registry.ts';
import { runUserNavigation } from '../tabs/run-user-navigation.ts';
import { FaviconImage } from './favicon-image.tsx';
import { openInPage, type PageNavigation, type PageStep, takePageStep, usePage } from './page-navigation.ts';
import { webAddressOf } from './web-address.ts';

export interface WebPanelProps {
  api: QorApi;
  surface: { tabId: string; url: string | null; agentRequestId?: string };
  location: SurfaceLocation;
  /** The user is here: an empty tab may take the keyboard. */
  attended: boolean;
  /**
   * Undefined while the tab has no page to act on; reload and the steps through the history then
   * do nothing.
   */
  guest: SurfaceHandle | undefined;
  navigation: PageNavigation;
  /** The chat that gets pictures of the page; without one that of the pane in use. */
  composerGroupId?: string;
  /** The tab shall show another page. */
  onNavigate: (url: string) => void;
}

/** A small browser: one page, and the ways through the web. */
export function WebPanel(props: WebPanelProps) {
  const { api, surface, location, attended, guest, navigation, composerGroupId, onNavigate } = props;
  const { t } = useI18n();
  const registry = useWindowService('browserTabs')!;
  // This url alone, not the address below, decides between the empty state and the page: null
  // means that there is none yet.
  const { tabId, url, agentRequestId } = surface;
  // What the page reports comes before what the tab was opened with. An empty string means an
  // empty tab and turns off reloading and opening elsewhere.
  const address = navigation.url ?? url ?? '';
  const [refusedAt, setRefusedAt] = useState<string>();
  // A refusal belongs to the address it happened at, so the message goes by itself when the page
  // moves. No refusal is undefined and not '', because '' is the address of an empty tab, where a
  // refusal has to show too.
  const isRefused = refusedAt === address;

  // Also used by the toolbar for its own links, so these take the same way as a typed address.
  const go = (next: string) =>
    void runUserNavigation(api, tabId, () => {
      // Takes the registry and the tab's id instead of the guest, since an empty tab has no guest
      // yet.
      openInPage({ api, registry }, tabId, next);
      onNavigate(next);
    });
  // The result tells the form whether to give up the focus: after a refusal the user stays in the
  // field to correct the text.
  const submit = (typed: string) => {
    const next = webAddressOf(typed);
    setRefusedAt(next ? undefined : address);
    if (next) go(next);
    return next !== undefined;
  };
  // Back and forward are enabled by navigation alone, so the guest has to be checked here.
  const step = (way: PageStep) => guest && void runUserNavigation(api, tabId, () => takePageStep(api, guest, way));
  const openExternally = () => {
    // The address may come from the page and not from the user, so it is checked first, and the
    // checked form is what gets opened.
    const checked = validateExternalUrl(address);
    if (!checked.ok) return;
    api.openExternalUrl(checked.url).catch((error: unknown) => console.warn('[browser] not opened:', error));
  };

  return (
    <div data-testid="web-panel" data-tab-id={tabId} className="@container flex size-full min-h-0 flex-col">
      <BrowserControlToolbar {...{ api, tabId, composerGroupId }} onOpenUrl={go}>
        <BarButton
          icon="arrowLeft"
          label={t('mainPanels.back')}
          data-testid="web-panel-back"
          disabled={!navigation.canGoBack}
          onClick={() => step('back')}
        />
        <BarButton
          icon="arrowRight"
          label={t('mainPanels.forward')}
          data-testid="web-panel-forward"
          disabled={!navigation.canGoForward}
          onClick={() => step('forward')}
        />
        <BarButton
          icon="refresh"
          label={t('mainPanels.reload')}
          data-testid="web-panel-reload"
          disabled={!guest || !address}
          onClick={() => step('reload')}
        />
        <AddressForm
          {...{ tabId, address, isRefused, attended }}
          loading={navigation.loading}
          onEdit={() => setRefusedAt(undefined)}
          onSubmit={submit}
        />
        <BarButton
          icon="external"
          label={t('chatPreviewRail.openUrl')}
          data-testid="web-panel-open-external"
          disabled={!address}
          onClick={openExternally}
        />
      </BrowserControlToolbar>
      <BrowserObservationStrip tabId={tabId} />
      {isRefused && (
        <p
          role="alert"
          data-testid="web-panel-address-error"
          data-native-page-chrome="background"
          className="shrink-0 border-b border-destructive/25 bg-destructive/8 px-3 py-1 text-ui"
        >
          {t('chatPreviewRail.browserInvalidUrl')}
        </p>
      )}
      <div className="min-h-0 flex-1">
        {url === null ? (
          <EmptyState
            data-testid="web-panel-empty"
            align="center"
            className="size-full justify-center"
            title={t('mainPanels.webEmpty')}
          />
        ) : (
          <WebSurfaceSlot {...{ tabId, url, location }} bindRequestId={agentRequestId} />
        )}
      </div>
    </div>
  );
}

/**
 * The label is both the accessible name and the tooltip, as the button shows just an icon. The
 * rest comes last and can replace the defaults, className included.
 */
function BarButton({ icon, label, ...rest }: { icon: IconName; label: string } & ButtonProps): ReactNode {
  return (
    <Button
      variant="ghost"
      className="size-7! px-0! text-muted-foreground hover:text-foreground"
      aria-label={label}
      title={label}
      {...rest}
    >
      <Icon name={icon} />
    </Button>
  );
}

interface AddressFormProps {
  tabId: string;
  address: string;
  isRefused: boolean;
  attended: boolean;
  loading: boolean;
  onEdit: () => void;
  /** False when it leads nowhere. */
  onSubmit: (typed: string) => boolean;
}

function AddressForm({ tabId, address, isRefused, attended, loading, onEdit, onSubmit }: AddressFormProps) {
  const { t } = useI18n();
  const { faviconDataUrl } = usePage(tabId);
  // Pages may change their address at any time. What the user is typing stays; what he has left there goes with the page.
  const [draft, setDraft] = useState<{ text: string; leftAt?: string }>();
  const typed = draft && (draft.leftAt ?? address) === address ? draft.text : undefined;
  const field = useRef<HTMLInputElement>(null);
  useLayoutEffect(() => {
    // A new value loses the selection made on focus. It is made again before the next key, so that
    // typing replaces the address instead of adding to it.
    if (typed === undefined && document.activeElement === field.current) field.current?.select();
  }, [address, typed]);
  // Whoever opens an empty tab wants to say where to go.
  useEffect(() => {
    // With an address the focus stays where it is, so a page that is shown does not lose the
    // keyboard to the field.
    if (attended && !address) field.current?.focus();
  }, [attended, address]);
  const label = t('chatPreviewRail.browserAddressPlaceholder');
  return (
    <form
      data-native-page-chrome="card"
      className="relative min-w-0 flex-1"
      onSubmit={(event) => {
        // Otherwise the form would be sent and the window would load anew.
        event.preventDefault();
        // Enter without a draft opens the present address again. Leaving the field runs onBlur,
        // which ties the draft to the old address, so it gives way when the new page arrives.
        if (onSubmit(typed ?? address)) field.current?.blur();
      }}
    >
      <span className="pointer-events-none absolute inset-y-0 left-2 flex w-4 items-center justify-center">
        {loading ? <Spinner size={14} /> : <FaviconImage source={faviconDataUrl} />}
      </span>
      <input
        ref={field}
        data-testid="web-panel-address"
        value={typed ?? address}
        placeholder={label}
        aria-label={label}
        aria-invalid={isRefused}
        spellCheck={false}
        autoComplete="off"
        inputMode="url"
        onFocus={(event) => event.currentTarget.select()}
        onChange={(event) => {
          // Without leftAt the text counts as being typed again, even if it was left before.
          setDraft({ text: event.currentTarget.value });
          onEdit();
        }}
        onBlur={() => setDraft(typed === undefined ? undefined : { text: typed, leftAt: address })}
        className="h-7 w-full rounded-control border border-transparent bg-secondary pr-2 pl-8 text-ui focus:border-input focus:bg-background focus-visible:-outline-offset-1"
      />
    </form>
  );
}

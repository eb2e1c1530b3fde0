/*
 * Turns the latest browser event of a tab into a one-line status strip. A hook subscribes to the
 * observation history and picks the event, then the strip takes an error form for status events
 * and a live form for actions. The live text is built from the address, the translated action and
 * an optional detail. The slot element is rendered even without an event, and is then hidden from
 * assistive technology.
 */
import { useSyncExternalStore } from 'react';
import type { Translate } from '../../../../i18n/runtime.ts';
import type { BrowserActionName, BrowserActionRecord } from '../../../../shared/browser-observation.ts';
import { useI18n } from '../../i18n-provider.tsx';
import { useWindowService } from '../../shell/window-services.ts';
import { ObservationStatusStrip } from '../../side-panel/previews/observation-status-strip.tsx';
import type { BrowserEvent } from './browser-observation-history.ts';

/**
 * The history has to return the same object until something changes, or useSyncExternalStore would
 * see a new snapshot at each check and render without end.
 */
export function useLatestBrowserObservation(tabId: string, sessionId?: string): BrowserEvent | undefined {
  const observations = useWindowService('browserObservations');
  return useSyncExternalStore(observations.subscribe, () => observations.latest(tabId, sessionId));
}

/** What an agent does in a tab, in one line. */
export function BrowserObservationStrip({ tabId, sessionId }: { tabId: string; sessionId?: string }) {
  const event = useLatestBrowserObservation(tabId, sessionId);
  return (
    <div data-testid="browser-observation-slot" data-native-page-chrome="background" aria-hidden={!event}>
      {event && <Strip event={event} />}
    </div>
  );
}

function Strip({ event }: { event: BrowserEvent }) {
  const { t } = useI18n();
  if (event.kind === 'status') {
    // Codes other than resync-required all appear as a general observation error.
    const isMissed = event.after.code === 'resync-required';
    return (
      <ObservationStatusStrip
        source="browser"
        status={isMissed ? 'resync-required' : 'observation-error'}
        error={t(isMissed ? 'agentBrowser.observationResync' : 'agentBrowser.observationError')}
      />
    );
  }
  return (
    <ObservationStatusStrip
      source="browser"
      status="live"
      label={t('agentBrowser.observationBrowsing')}
      ts={event.ts}
      summary={summaryOf(event.after, t)}
    />
  );
}

/**
 * Typed over the whole union, so a new action name does not compile until it has a text key here.
 */
const ACTIONS: Readonly<Record<BrowserActionName, string>> = {
  navigate: 'observationNavigate',
  click: 'observationClick',
  type: 'observationType',
  'press-key': 'observationPressKey',
  hover: 'observationHover',
  drag: 'observationDrag',
  select: 'observationSelect',
  scroll: 'observationScroll',
  upload: 'observationUpload',
  snapshot: 'observationSnapshot',
  screenshot: 'observationScreenshot',
  wait: 'observationWait',
  'tab-open': 'observationTabOpen',
  'tab-close': 'observationTabClose',
  'tab-switch': 'observationTabSwitch',
  download: 'observationDownload',
};

const DOWNLOADS = {
  started: 'observationDownloadStarted',
  completed: 'observationDownloadCompleted',
  cancelled: 'observationDownloadCancelled',
  interrupted: 'observationDownloadInterrupted',
} as const;

/**
 * For these actions the page title serves as detail when no element is given. Elsewhere, as with
 * scroll, the title is left out.
 */
const SHOWS_TITLE: ReadonlySet<BrowserActionName> = new Set(['navigate', 'tab-open', 'tab-switch']);

export function summaryOf(record: BrowserActionRecord, t: Translate): string {
  const address = record.url.replace(/^https?:\/\//, '').replace(/\/$/, '');
  const detail = detailOf(record, t);
  const action = t(`agentBrowser.${ACTIONS[record.action]}`);
  return `${address} · ${action}${detail ? `: ${detail}` : ''}`;
}

/**
 * The order of the cases matters. A download state comes before an element, and a redacted element
 * gives a generic word, so its name does not reach the strip. Otherwise the first non-empty value
 * of name, role and ref is quoted.
 */
function detailOf({ action, title, element, download }: BrowserActionRecord, t: Translate): string {
  if (download) return t(`agentBrowser.${DOWNLOADS[download.state]}`);
  const name = element?.redacted
    ? t('agentBrowser.observationCredential')
    : element
      ? element.name || element.role || element.ref
      : SHOWS_TITLE.has(action) && title;
  return name ? `‘${name}’` : '';
}

import { CHANNELS } from '../contract/app-contract.ts';
import type { AppUpdateState, BootstrapStatus } from '../contract/types/app.ts';
import type { HtmlPreviewRequest } from '../contract/types/window.ts';
import type { Announcement } from '../shared/announcement.ts';
import { MARKETPLACE } from '../shared/ipc-channels.ts';
import { Emitter } from '../shared/event.ts';
import type { Channels } from './channels.ts';
import { ipcUserKeyboardIntent } from './user-intent.ts';

const { app, bootstrap, update, view } = CHANNELS;

/** What a window asks about the application itself: its versions, its updates, its start. */
export const applicationSurface = ({ invoke, subscribe }: Channels) => ({
  /** Called in the click or key handler itself: the proof is read now. */
  relaunchApp: () => invoke(app.relaunch, { intent: ipcUserKeyboardIntent() }),
  getAppInfo: () => invoke(app.info),
  getRuntimeCounts: () => invoke(CHANNELS.runtime.counts),
  getModelCatalog: () => invoke(CHANNELS.llm.getModelCatalog),
  openExternalUrl: (url: string) => invoke(CHANNELS.shell.openExternal, url),
  onAppUpdateState: (handler: (state: AppUpdateState) => void) => subscribe(update.state, handler),
  getAppUpdateState: () => invoke(update.getState),
  downloadAppUpdate: () => invoke(update.downloadNow),
  installAppUpdate: () => invoke(update.installNow),
  skipAppUpdate: () => invoke(update.skipVersion),
  onMarketplaceAnnouncements: (handler: (announcements: readonly Announcement[]) => void) =>
    subscribe(MARKETPLACE.announcements, handler),
  onBootstrapStatus: (handler: (status: BootstrapStatus) => void) => subscribe(bootstrap.status, handler),
  getBootstrapStatus: () => invoke(bootstrap.statusGet),
  retryBootstrap: () => invoke(bootstrap.retry),
  onViewActivate: followViews(subscribe),
  window: {
    openHtmlPreview: (preview: HtmlPreviewRequest) => invoke(CHANNELS.window.openHtmlPreview, preview),
  },
  submitFeedback: (feedback: unknown) => invoke(CHANNELS.feedback.submit, feedback),
});

type ViewHandler = (viewKey: string, settingsTab?: string) => void;

/**
 * The main process asks for a view: the home view, if it names none. A link or a menu may open the window itself, so the view
 * that is asked for before the page listens waits for it.
 */
function followViews(subscribe: Channels['subscribe']): (handler: ViewHandler) => () => void {
  const asked = new Emitter<Parameters<ViewHandler>>();
  let missed: Parameters<ViewHandler> | undefined;
  let isHeard = false;
  subscribe(view.activate, (activation) => {
    const { viewKey, settingsTab } = activation ?? {};
    const place: Parameters<ViewHandler> = [
      viewKey ?? 'home',
      typeof settingsTab === 'string' ? settingsTab : undefined,
    ];
    if (isHeard) asked.fire(place);
    else missed = place;
  });
  return (handler) => {
    isHeard = true;
    const stop = asked.event((place) => handler(...place));
    const place = missed;
    missed = undefined;
    if (place) queueMicrotask(() => handler(...place)); // the page is still putting itself together
    return stop;
  };
}

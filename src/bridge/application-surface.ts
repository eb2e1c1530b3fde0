import { CHANNELS } from '../contract/app-contract.ts';
import type { AppUpdateState, BootstrapStatus } from '../contract/types/app.ts';
import type { HtmlPreviewRequest } from '../contract/types/window.ts';
import type { Announcement } from '../shared/announcement.ts';
import { MARKETPLACE } from '../shared/ipc-channels.ts';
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
  /** The main process asks for a view: the home view, if it names none. */
  onViewActivate: (handler: (viewKey: string, settingsTab?: string) => void) =>
    subscribe(view.activate, (activation) => {
      const { viewKey, settingsTab } = activation ?? {};
      handler(viewKey ?? 'home', typeof settingsTab === 'string' ? settingsTab : undefined);
    }),
  window: {
    openHtmlPreview: (preview: HtmlPreviewRequest) => invoke(CHANNELS.window.openHtmlPreview, preview),
  },
  submitFeedback: (feedback: unknown) => invoke(CHANNELS.feedback.submit, feedback),
});

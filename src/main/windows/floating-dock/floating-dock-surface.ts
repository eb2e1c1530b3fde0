/*
 * Drives the dock's panel: shows, moves and hides it, and passes slot, activity and theme messages
 * to its page. `show` creates a record of the showing at once and opens the panel behind it;
 * messages sent meanwhile wait in that record and go out in order when the panel is there. Without
 * a showing they are dropped, so a caller must `show` first and mount its slots again after a
 * loss. In the other direction, requests from the page and the end of the panel reach the single
 * handler as events.
 */
import { APP_PAGE_PATHS, isFloatingDockUrl } from '../../../contract/app-pages.ts';
import type { EventChannel, PayloadOf } from '../../../contract/channel-map.ts';
import { CHANNELS } from '../../../contract/channels.ts';
import type { DockActivity, DockSlot } from '../../../contract/types/dock.ts';
import type { DesktopShell } from '../../../desktop/shell.ts';
import type { AppPanel, Rect, Sender } from '../../../desktop/types.ts';
import { getLocale, onLocaleChange } from '../../../i18n/translate.ts';
import type { Appearance } from '../../../shared/appearance.ts';
import { errorMessageOf } from '../../../shared/error-message.ts';
import { resolveBridgeScript } from '../../host-resources/runtime-paths.ts';
import { emit } from '../../ipc/handle.ts';
import { createLogger } from '../../logging/logger.ts';
import type { SettingsService } from '../../settings/settings-service.ts';
import type { HostThemeSource } from './host-theme.ts';

// The window above all others in which plugins show their cards. Who shows what, and where, is decided elsewhere.
const log = createLogger('floating-dock');

export type DockSurfaceEvent =
  | { readonly kind: 'dock-closed' }
  | { readonly kind: 'slot-gone'; readonly panelId: string; readonly reason: 'renderer-gone' };

export interface DesktopFloatingDockSurface {
  workArea(): Promise<Rect>;
  /**
   * Holds one handler; a later call replaces the earlier one.
   */
  onSurfaceEvent(handler: (event: DockSurfaceEvent) => void): void;
  show(bounds: Rect): void;
  setBounds(bounds: Rect): void;
  hide(): void;
  mountSlot(panelId: string, slot: DockSlot, height: number): void;
  resizeSlot(panelId: string, height: number): void;
  retitleSlot(panelId: string, title: string): void;
  unmountSlot(panelId: string): void;
  setActivity(activity: DockActivity | null): void;
  ownsSender(contentsId: number): boolean;
}

export interface FloatingDockNeeds {
  readonly shell: Pick<DesktopShell, 'openPanel' | 'workArea' | 'messages'>;
  readonly themes: HostThemeSource;
  readonly settings: Pick<SettingsService, 'get' | 'onChanged'>;
}

/**
 * One opening of the dock, from `show` to `hide` or loss. It is compared by identity, so late
 * results of an earlier opening can be told from the current one.
 */
interface Showing {
  bounds: Rect;
  panel?: AppPanel;
  /** In their order, until the page can hear them. */
  readonly waiting: (() => void)[];
}

export class FloatingDockSurface implements DesktopFloatingDockSurface {
  readonly #needs: FloatingDockNeeds;
  #showing: Showing | undefined;
  #tell: (event: DockSurfaceEvent) => void = () => {};
  /**
   * The fonts last seen, as a string to compare with.
   */
  #fonts: string;

  constructor(needs: FloatingDockNeeds) {
    const { shell, themes, settings } = needs;
    this.#needs = needs;
    this.#fonts = fontsOf(settings.get('appearance'));
    themes.onThemeChanged(() => this.#sendTheme());
    onLocaleChange(() => this.#sendTheme());
    settings.onChanged('appearance', () => {
      const fonts = fontsOf(settings.get('appearance'));
      // Appearance also changes in ways the dock does not get from the settings, such as the mode;
      // those need no new message.
      if (fonts === this.#fonts) return;
      this.#fonts = fonts;
      this.#sendTheme();
    });
    // The message must come from the panel showing now, and from a frame that holds the dock's
    // page.
    const fromDock = ({ contents, frame }: Sender) => this.ownsSender(contents.id) && isFloatingDockUrl(frame.url);
    shell.messages.on(CHANNELS.dock.requestClose, (sender) => {
      // Passes on the wish alone: the panel stays open until `hide` is called.
      if (fromDock(sender)) this.#tell({ kind: 'dock-closed' });
    });
    shell.messages.on(CHANNELS.dock.slotGone, (sender, slot?: { panelId?: unknown }) => {
      const panelId = slot?.panelId;
      // The payload comes from a page, so its shape is checked here and not taken from the type.
      if (!fromDock(sender) || typeof panelId !== 'string' || panelId === '') return;
      this.#tell({ kind: 'slot-gone', panelId, reason: 'renderer-gone' });
    });
  }

  workArea(): Promise<Rect> {
    return this.#needs.shell.workArea();
  }

  onSurfaceEvent(handler: (event: DockSurfaceEvent) => void): void {
    this.#tell = handler;
  }

  show(bounds: Rect): void {
    if (this.#showing) return this.setBounds(bounds);
    const showing: Showing = { bounds, waiting: [] };
    // Set before the opening starts, so that what is sent from here on waits instead of being
    // dropped. The theme is first in that queue, ahead of any slot, provided one has been
    // reported.
    this.#showing = showing;
    this.#sendTheme();
    this.#open(showing).catch((error: unknown) => {
      log.error(`dock window failed to load: ${errorMessageOf(error)}`);
      // A dock that could not open is told like one that was closed, unless it has been hidden by
      // then.
      this.#closed(showing);
    });
  }

  setBounds(bounds: Rect): void {
    if (!this.#showing) return;
    // Kept even without a panel; `#open` applies it once the panel is there.
    this.#showing.bounds = bounds;
    this.#showing.panel?.setBounds(bounds).catch(() => {}); // it has closed meanwhile
  }

  hide(): void {
    const showing = this.#showing;
    // Cleared before closing, so `#closed` finds another showing or none and reports no loss.
    this.#showing = undefined;
    showing?.panel?.close();
  }

  mountSlot(panelId: string, { pluginId, payload, authStatusTool, title }: DockSlot, height: number): void {
    this.#sendTheme();
    const tool = authStatusTool === undefined ? {} : { authStatusTool };
    this.#send(CHANNELS.dock.mount, { panelId, pluginId, payload, ...tool, title, height });
  }

  resizeSlot(panelId: string, height: number): void {
    this.#send(CHANNELS.dock.resize, { panelId, height });
  }

  retitleSlot(panelId: string, title: string): void {
    this.#send(CHANNELS.dock.retitle, { panelId, title });
  }

  unmountSlot(panelId: string): void {
    this.#send(CHANNELS.dock.unmount, { panelId });
  }

  setActivity(activity: DockActivity | null): void {
    this.#send(CHANNELS.dock.activity, activity);
  }

  ownsSender(contentsId: number): boolean {
    // False while the panel is still opening, as there is no id to match yet.
    return this.#showing?.panel?.contents.id === contentsId;
  }

  async #open(showing: Showing): Promise<void> {
    const { bounds } = showing;
    const bridge = resolveBridgeScript('floatingDock').path;
    const panel = await this.#needs.shell.openPanel({ page: APP_PAGE_PATHS.floatingDock, bridge, bounds });
    // With show, hide, show in quick succession, the first panel arrives to find the second
    // showing in place and closes itself; the second goes on undisturbed.
    if (this.#showing !== showing) return panel.close(); // hidden while it opened
    showing.panel = panel;
    panel.onClosed(() => this.#closed(showing));
    // Another object means that `setBounds` was called while the panel opened with the old bounds.
    if (showing.bounds !== bounds) this.setBounds(showing.bounds);
    // No await lies between setting the panel and emptying the queue, so a newer message cannot
    // overtake the waiting ones.
    for (const send of showing.waiting.splice(0)) send();
  }

  #closed(showing: Showing): void {
    // Also keeps one loss from being told twice, since the first call clears the showing.
    if (this.#showing !== showing) return;
    this.#showing = undefined;
    this.#tell({ kind: 'dock-closed' });
  }

  #send<C extends EventChannel>(channel: C, payload: PayloadOf<C>): void {
    const showing = this.#showing;
    if (!showing) return;
    if (showing.panel) emit(showing.panel, channel, payload);
    else showing.waiting.push(() => emit(showing.panel, channel, payload));
  }

  #sendTheme(): void {
    const { themes, settings } = this.#needs;
    const theme = themes.currentTheme;
    // Nothing is sent until the main window has reported a theme; its first report then comes
    // through `onThemeChanged`.
    if (!theme) return;
    const { terminalFont, font } = settings.get('appearance');
    this.#send(CHANNELS.dock.theme, {
      theme,
      terminalFontFamily: terminalFont.family,
      ...(font && { font }),
      locale: getLocale(),
    });
  }
}

/**
 * Takes in just the font values the dock depends on. A missing `font` gives nulls, as in
 * `["Mono",null,null]`, so setting or removing one counts as a change.
 */
const fontsOf = ({ terminalFont, font }: Appearance): string =>
  JSON.stringify([terminalFont.family, font?.family, font?.sizeScale]);

// Channels of the window and its title bar.
import type { CHANNELS } from '../channels.ts';
import type { IpcResult } from '../ipc-result.ts';

export interface HtmlPreviewRequest {
  html: string;
  title?: string;
  width?: number;
  height?: number;
  allowScripts?: boolean;
  /**
   * Separate from `allowScripts`: the types accept a preview that requires scripts without
   * allowing them.
   */
  requiresScripts?: boolean;
  warnings?: unknown[];
  themeTokens?: Record<string, string>;
}

declare module '../channel-map.ts' {
  interface RequestMap {
    /**
     * The three window buttons answer nothing; a change of the maximized state is told by the
     * event below, whose whole payload is the boolean.
     */
    [CHANNELS.window.minimize]: { args: []; answer: void };
    [CHANNELS.window.toggleMaximize]: { args: []; answer: void };
    [CHANNELS.window.close]: { args: []; answer: void };
    [CHANNELS.window.openHtmlPreview]: { args: [preview: HtmlPreviewRequest]; answer: IpcResult<{ windowId: number }> };
  }
  interface EventMap {
    [CHANNELS.window.maximizedChanged]: boolean;
    [CHANNELS.window.fullscreenChanged]: boolean;
  }
}

// Channels of the floating dock.
import type { AppearanceFont, SchemeId } from '../../shared/appearance.ts';
import type { CHANNELS } from '../channels.ts';

/** One line above the cards: what the agent is doing. */
export interface DockActivity {
  conversation: string;
  summary: string;
  detail?: string;
  /** From 0 to 1. */
  progress?: number;
}

export interface DockSlot {
  pluginId: string;
  payload: unknown;
  /** The plugin's method that tells whether the user is signed in. */
  authStatusTool?: string;
  title: string;
}

export interface DockMount extends DockSlot {
  panelId: string;
  height: number;
}

export interface DockTheme {
  theme: { bundleId: SchemeId; shell: 'dark' | 'light'; tokens: Record<string, string> };
  terminalFontFamily: string;
  font?: AppearanceFont;
  locale: string;
}

declare module '../channel-map.ts' {
  interface RequestMap {
    [CHANNELS.dock.requestClose]: { args: []; answer: void };
    [CHANNELS.dock.slotGone]: { args: [{ panelId: string }]; answer: void };
  }
  interface EventMap {
    [CHANNELS.dock.activity]: DockActivity | null;
    [CHANNELS.dock.mount]: DockMount;
    [CHANNELS.dock.resize]: { panelId: string; height: number };
    [CHANNELS.dock.retitle]: { panelId: string; title: string };
    [CHANNELS.dock.unmount]: { panelId: string };
    [CHANNELS.dock.theme]: DockTheme;
  }
}

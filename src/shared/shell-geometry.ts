// The measures of the window's frame, in pixels. The main process sizes windows with them and the page lays out with
// them. A narrow layout starts below its ENTER width and ends only at its EXIT width, so that it never flickers between.
export const MAIN_WINDOW_WIDTH = 1243;
export const MAIN_WINDOW_HEIGHT = 768;
export const MAIN_WINDOW_MIN_WIDTH = 360;
export const MAIN_WINDOW_MIN_HEIGHT = 600;

export const CHROME_BAND_HEIGHT = 36;
export const CHROME_GAP_TIGHT = 4;
export const SHELL_GUTTER = 8;

/** Where the system draws its three buttons on a Mac. */
export const TRAFFIC_LIGHT_POSITION = { x: 18, y: 12 } as const;
export const TRAFFIC_LIGHT_CLUSTER_RUN = 58;
export const TRAFFIC_LIGHT_RIGHT_EDGE = TRAFFIC_LIGHT_POSITION.x + TRAFFIC_LIGHT_CLUSTER_RUN;

export const PANE_MIN_WIDTH = 448;
export const MIN_DOCKED_TRANSCRIPT_WIDTH = 320;
export const FILE_WORKSPACE_COLUMNS_MIN_WIDTH = 520;

export const NARROW_DEAD_BAND_PX = 60;
export const DOCK_ENTER_WIDTH = 784;
export const DOCK_DEAD_BAND_PX = 24;
export const DOCK_EXIT_WIDTH = DOCK_ENTER_WIDTH + DOCK_DEAD_BAND_PX;
export const SINGLE_TILE_ENTER_WIDTH = 904;
export const SINGLE_TILE_EXIT_WIDTH = SINGLE_TILE_ENTER_WIDTH + NARROW_DEAD_BAND_PX;
export const SETTINGS_NARROW_ENTER_WIDTH = 640;
export const SETTINGS_NARROW_EXIT_WIDTH = SETTINGS_NARROW_ENTER_WIDTH + NARROW_DEAD_BAND_PX;

export const WINDOW_CONTROL_BUTTON_WIDTH = 44;
export const WINDOW_CONTROLS_RUN = 3 * WINDOW_CONTROL_BUTTON_WIDTH;

export const BAND_EDGE_PAD = 12;
export const BAND_LEAD_PAD_DARWIN = TRAFFIC_LIGHT_RIGHT_EDGE + CHROME_GAP_TIGHT;
export const BAND_LEAD_PAD_LINUX = WINDOW_CONTROLS_RUN + CHROME_GAP_TIGHT;
export const CONTENT_TITLE_INSET = CHROME_GAP_TIGHT + SHELL_GUTTER;

export const COLLAPSED_RAIL_RESERVE = 68;
export const COLLAPSED_RAIL_EDGE = COLLAPSED_RAIL_RESERVE - SHELL_GUTTER;
export const RAIL_BAND_LEAD = COLLAPSED_RAIL_EDGE + BAND_EDGE_PAD;
export const RAIL_CONTROL_REM = 2.25;
export const RAIL_CONTROL_SIZE_CLASS = 'h-9 w-9';

/** Below this width an open sidebar lies over the transcript instead of beside it. */
export const sidebarPushThreshold = (sidebarWidth: number): number =>
  COLLAPSED_RAIL_RESERVE + sidebarWidth + MIN_DOCKED_TRANSCRIPT_WIDTH;

export type WindowControlsPlacement = 'native' | 'leading' | 'trailing';

export function windowControlsPlacement(platform: string): WindowControlsPlacement {
  if (platform === 'darwin') return 'native';
  return platform === 'linux' ? 'leading' : 'trailing';
}

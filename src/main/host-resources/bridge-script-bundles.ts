// Which script runs before the page in which kind of window or guest, and how the build makes it.
interface BridgeScriptBundle {
  /** Under `src`. */
  readonly source: string;
  /** Beside the folder of the main process. */
  readonly shippedFile: string;
  readonly build: 'compiled' | 'copied';
  readonly sandbox: boolean;
  readonly runsIn: string;
}

export const BRIDGE_SCRIPT_BUNDLES = {
  main: {
    source: 'bridge/main.ts',
    shippedFile: 'bridge-main.js',
    build: 'compiled',
    sandbox: false,
    runsIn: 'the main window, link windows and sign-in windows',
  },
  mcpAppGuest: {
    source: 'bridge/mcp-app-guest.ts',
    shippedFile: 'bridge-mcp-app-guest.js',
    build: 'compiled',
    sandbox: true,
    runsIn: 'every frame of the guests that show MCP App cards',
  },
  floatingDock: {
    source: 'bridge/floating-dock.ts',
    shippedFile: 'bridge-floating-dock.js',
    build: 'compiled',
    sandbox: true,
    runsIn: 'the floating dock',
  },
  audioCapture: {
    source: 'bridge/audio-capture.ts',
    shippedFile: 'bridge-audio-capture.js',
    build: 'compiled',
    sandbox: false,
    runsIn: 'the hidden window that captures audio',
  },
} as const satisfies Record<string, BridgeScriptBundle>;

// What a bridge must know before it can ask: a page has no process of its own to read it from. The main process puts it
// in front of the bridge script as a constant.
export const LINK_WINDOW_SHELL_ARGUMENT = '--qor-link-window-shell';

const VARIABLES = [
  'NODE_ENV',
  'QOR_DEV',
  'QOR_E2E',
  'QOR_DEV_CONSOLE',
  'QOR_DEBUG_STREAM',
  'VITE_DEBUG_STREAM',
] as const;

export interface BridgeSetup {
  readonly platform: string;
  readonly arguments: readonly string[];
  readonly environment: { readonly [Name in (typeof VARIABLES)[number]]?: string };
}

interface Given {
  readonly platform: string;
  readonly arguments?: readonly string[];
  readonly environment: Readonly<Record<string, string | undefined>>;
}

/** Text to run in the bridge's world before the bridge. Of the environment only the named variables pass. */
export function bridgeSetupScript({ platform, arguments: args = [], environment }: Given): string {
  const passed = Object.fromEntries(VARIABLES.map((name) => [name, environment[name]]));
  const setup: BridgeSetup = { platform, arguments: args, environment: passed };
  return `globalThis.bridgeSetup = ${JSON.stringify(setup)};\n`;
}

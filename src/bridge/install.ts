import { type BridgeSetup, LINK_WINDOW_SHELL_ARGUMENT } from '../contract/bridge-setup.ts';
import { DEFAULT_LOCALE } from '../i18n/locale.ts';
import type { BridgeGlobals } from '../shared/host-link.ts';
import { openChannels } from './channels.ts';
import { buildPublicSurface } from './chat-group-surface.ts';
import { applyInitialAppearance, readInitialAppearance } from './initial-appearance.ts';
import { buildInternalApiSurface } from './internal-surface.ts';
import { buildQorNamespaceExtras } from './namespace-extras.ts';
import { buildQorHostWorld } from './plugin-uninstall.ts';
import { buildQorDropWorld, buildQorPlatformWorld, buildQorWindowWorld } from './window-worlds.ts';

/** These groups of the internal surface stand under `qor`, all others under `qorApi`. */
const MOVED_TO_QOR = ['permission', 'approval', 'userApproval', 'policy', 'mcp'] as const;
type Moved = (typeof MOVED_TO_QOR)[number];

/**
 * Gives the page all it has of the main process. Runs before any script of the page. When the appearance cannot be read
 * it throws and the page finds no bridge at all, which it must take for a failed start.
 */
export function installHostDocumentPreload({ hostLink, exposeInPage }: BridgeGlobals, setup: BridgeSetup) {
  const channels = openChannels(hostLink);
  const isLinkWindow = setup.arguments.includes(LINK_WINDOW_SHELL_ARGUMENT);
  const initial = isLinkWindow ? null : readInitialAppearance(channels);
  applyInitialAppearance(initial);

  const [moved, api] = split({ ...buildPublicSurface(channels), ...buildInternalApiSurface(channels) });
  const globals = {
    __qorInitialAppearance: initial?.appearance ?? null,
    qorApi: api,
    __qorDevMode: setup.environment.NODE_ENV !== 'production',
    qorHost: buildQorHostWorld(channels, initial?.appearance.language ?? DEFAULT_LOCALE),
    qorPlatform: buildQorPlatformWorld(setup.platform),
    qorWindow: buildQorWindowWorld(channels),
    qorDrop: buildQorDropWorld(channels),
    qor: { ...moved, ...buildQorNamespaceExtras(channels, setup) },
  };
  for (const [name, value] of Object.entries(globals)) exposeInPage(name, value);
  return globals;
}

function split<Surface extends object>(surface: Surface): [Pick<Surface, keyof Surface & Moved>, Omit<Surface, Moved>] {
  const isMoved = (name: string) => MOVED_TO_QOR.some((moved) => moved === name);
  const { moved = [], kept = [] } = Object.groupBy(Object.entries(surface), ([name]) =>
    isMoved(name) ? 'moved' : 'kept',
  );
  return [Object.fromEntries(moved), Object.fromEntries(kept)] as never;
}

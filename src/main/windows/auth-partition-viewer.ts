/*
 * Opens a window on a plugin's own storage partition and keeps its main frame on the hosts that
 * the plugin declared. The start address and the state of the partition are checked before any
 * window exists, then the navigation guards are attached, and the page is loaded last. Opening and
 * each refused navigation are told to `audit`, if there is one, with addresses cut down by
 * `forLog`.
 */
import type { DesktopShell } from '../../desktop/shell.ts';
import type { NavigationRequest } from '../../desktop/types.ts';
import { matchesAllowedDomain } from '../../marketplace/host-allow-list.ts';
import { isAuthPartitionCleanupInProgress } from './auth-partitions.ts';
import { showPage } from './link-window.ts';
import { openPageWindow } from './page-window.ts';

// Shows what a plugin is signed in to, in the storage of that plugin, and nothing but the hosts that it declared.
export interface AuthPartitionViewerOptions {
  readonly url: string;
  readonly allowedHosts: readonly string[];
  readonly pluginId: string;
  readonly audit?: (record: AuthPartitionViewerEvent) => void;
  readonly windowTitle?: string;
}

export interface AuthPartitionViewerEvent {
  readonly type: 'open_auth_partition_viewer' | 'open_auth_partition_viewer_navigation_denied';
  readonly pluginId: string;
  readonly url: string;
  readonly allowedHosts: readonly string[];
  /**
   * Set for refused navigations alone; it is an empty string when the address cannot be parsed.
   */
  readonly deniedHost?: string;
  readonly timestamp: string;
}

export async function openAuthPartitionViewer(
  shell: Pick<DesktopShell, 'openWindow'>,
  options: AuthPartitionViewerOptions,
): Promise<void> {
  const { url, allowedHosts, pluginId, audit } = options;
  // Both the scheme and the host must fit, so an address that does not parse, or one such as
  // `file:`, is refused whatever the list holds.
  const isAllowed = (address: string): boolean => {
    const target = URL.parse(address);
    const isWeb = target?.protocol === 'https:' || target?.protocol === 'http:';
    return isWeb && matchesAllowedDomain(target.hostname, allowedHosts);
  };
  const parsed = URL.parse(url);
  if (!parsed) throw new Error('openAuthPartitionViewer: invalid url');
  if (!isAllowed(url)) {
    throw new Error(`openAuthPartitionViewer: url host is not in the allow-list (got ${forLog(url)})`);
  }
  // The id is encoded so that it stays one piece of the name: `a/b` gives
  // `persist:plugin-auth:a%2Fb`. The `persist:` name must match the one used for clearing, or the
  // check below looks at another partition.
  const partition = `persist:plugin-auth:${encodeURIComponent(pluginId)}`;
  // A page opened now could write a sign-in into storage that is just being emptied.
  if (isAuthPartitionCleanupInProgress(partition)) {
    throw new Error('openAuthPartitionViewer: partition cleanup is in progress');
  }
  const tell = (type: AuthPartitionViewerEvent['type'], address: string, deniedHost?: string) =>
    audit?.({
      type,
      pluginId,
      url: forLog(address),
      allowedHosts,
      ...(deniedHost !== undefined && { deniedHost }),
      timestamp: new Date().toISOString(),
    });

  const title = options.windowTitle ?? parsed.hostname;
  const { window, guest } = await openPageWindow(shell, { title, partition, width: 1024, height: 768 });
  const guard = (navigation: NavigationRequest): void => {
    // The list binds the main frame; navigations of frames within the page pass.
    if (!navigation.isMainFrame || isAllowed(navigation.url)) return;
    navigation.preventDefault();
    const host = URL.parse(navigation.url)?.hostname ?? '';
    tell('open_auth_partition_viewer_navigation_denied', navigation.url, host);
  };
  guest.on('will-navigate', guard);
  // An allowed address may answer with a redirect to another host, which `will-navigate` alone
  // would not cover.
  guest.on('will-redirect', guard);
  tell('open_auth_partition_viewer', url);
  await showPage(window, guest, url, 'auth-partition viewer');
}

/** Queries and fragments of sign-in pages hold what opens the door. */
function forLog(address: string): string {
  // Drops the query, the fragment and any user name or password: `/cb?code=1#x` is told as `/cb`.
  const url = URL.parse(address);
  return url ? `${url.protocol}//${url.host}${url.pathname}` : '[invalid-url]';
}

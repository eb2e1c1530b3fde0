// Menus, links of the system and a second start of the application ask for windows here; the entry knows how to open one.
export interface NativeWindowCoordinator {
  showOrCreateMainWindow(reason?: string): unknown;
  openNewMainWindow(reason?: string): unknown;
  refreshNativeChrome(): void;
}

let configured: NativeWindowCoordinator | undefined;

export function configureNativeWindowCoordinator(coordinator: NativeWindowCoordinator): void {
  if (configured) throw new Error('native-window-coordinator-already-configured');
  configured = coordinator;
}

function coordinator(): NativeWindowCoordinator {
  if (!configured) throw new Error('native-window-coordinator-not-configured');
  return configured;
}

export const requestShowOrCreateMainWindow = (reason?: string): unknown => coordinator().showOrCreateMainWindow(reason);
export const requestOpenNewMainWindow = (reason?: string): unknown => coordinator().openNewMainWindow(reason);
export const requestNativeChromeRefresh = (): void => coordinator().refreshNativeChrome();

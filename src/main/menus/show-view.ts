import { CHANNELS } from '../../contract/channels.ts';
import type { AppWindow } from '../../desktop/types.ts';
import type { SettingsTab } from '../../shared/settings/settings-tabs.ts';
import { emit } from '../ipc/handle.ts';
import { lastFocusedAppWindow, mainWindow } from '../windows/app-windows.ts';
import { requestShowOrCreateMainWindow } from '../windows/native-window-coordinator.ts';

/** Brings a window of the application to the front, with this view in it. */
export async function showView(viewKey: string, settingsTab?: SettingsTab): Promise<AppWindow | undefined> {
  await requestShowOrCreateMainWindow();
  const window = lastFocusedAppWindow() ?? mainWindow();
  emit(window, CHANNELS.view.activate, { viewKey, settingsTab });
  return window;
}

import { CHANNELS } from '../../../contract/channels.ts';
import type { SettingsService } from '../../settings/settings-service.ts';
import type { Ipc } from '../handle.ts';

interface SettingsNeeds extends Pick<Ipc, 'handle'> {
  readonly settingsService: SettingsService;
}

export function registerSettingsIpc({ handle, settingsService }: SettingsNeeds): void {
  handle(CHANNELS.settings.get, {}, () => settingsService.getAll());
}

import { CHANNELS } from '../../../contract/channels.ts';
import { emitHostEvent } from '../../host-events/host-events.ts';
import { validateThemePayload } from '../../windows/theme-payload.ts';
import type { Ipc } from '../handle.ts';

/** The window that draws the interface says how it looks; windows' edges and plugins follow. */
export function registerHostIpc({ handle }: Pick<Ipc, 'handle'>): void {
  handle(CHANNELS.host.pluginThemeNotify, {}, (_sender, theme) => {
    const checked = validateThemePayload(theme);
    if (!checked.ok) return checked;
    emitHostEvent('host.theme.changed', checked.safe);
    return { ok: true };
  });
}

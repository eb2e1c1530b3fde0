import { CHANNELS } from '../../../contract/channels.ts';
import { telemetryAllowedHosts } from '../../telemetry/telemetry-endpoint.ts';
import type { Ipc } from '../handle.ts';

/** The user names an address for usage data, and sees where it may lie. */
export function registerTelemetryIpc({ handle }: Pick<Ipc, 'handle'>): void {
  handle(CHANNELS.telemetry.allowedHosts, {}, () => telemetryAllowedHosts());
}

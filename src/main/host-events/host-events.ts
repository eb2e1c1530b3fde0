import { Emitter } from '../../shared/event.ts';

// What one part of the main process tells all others that care. Each event is declared by whoever publishes it:
//
//   declare module '../host-events/host-events.ts' {
//     interface HostEvents { 'host.theme.changed': HostTheme }
//   }
export interface HostEvents {}

const events = new Map<string, Emitter<never>>();

function eventOf<Name extends keyof HostEvents>(name: Name): Emitter<HostEvents[Name]> {
  let event = events.get(name);
  if (!event) events.set(name, (event = new Emitter<never>()));
  return event as unknown as Emitter<HostEvents[Name]>;
}

export function emitHostEvent<Name extends keyof HostEvents>(name: Name, payload: HostEvents[Name]): void {
  eventOf(name).fire(payload);
}

export function onHostEvent<Name extends keyof HostEvents>(
  name: Name,
  handler: (payload: HostEvents[Name]) => void,
): () => void {
  return eventOf(name).event(handler);
}

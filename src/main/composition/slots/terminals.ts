import type { TerminalManager } from '../../terminal/terminal-manager.ts';
import { startTerminals, type TerminalServices } from '../../terminal/terminal-stage.ts';
import type { CompositionModule } from '../module.ts';

declare module '../service-map.ts' {
  interface ServiceMap extends TerminalServices {}
}

// Also a boot that failed half-way must end the shells that it started.
let manager: TerminalManager | undefined;

export const terminals: CompositionModule = {
  name: 'terminals',
  boot(context) {
    const services = startTerminals(context);
    manager = services.terminals;
    return services;
  },
  shutdown: { terminals: ({ urgent }) => manager?.shutdownTerminals(...(urgent ? [0] : [])) },
};

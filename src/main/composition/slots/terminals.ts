import { CHANNELS } from '../../../contract/app-contract.ts';
import { terminalFileEvidence } from '../../checkpoints/terminal-evidence.ts';
import { emit } from '../../ipc/handle.ts';
import { TerminalManager } from '../../terminal/terminal-manager.ts';
import { onAppWindowClosed } from '../../windows/app-windows.ts';
import type { CompositionModule } from '../module.ts';

declare module '../service-map.ts' {
  interface ServiceMap {
    terminals: TerminalManager;
    terminalFileEvidence: typeof terminalFileEvidence;
  }
}

// Also a boot that failed half-way must end the shells that it started.
let manager: TerminalManager | undefined;

export const terminals: CompositionModule = {
  name: 'terminals',
  boot(context) {
    const windowOf = (id: number) => context.desktop?.getAppWindows().find((window) => window.id === id);
    manager = new TerminalManager({
      events: {
        data: (windowId, event) => emit(windowOf(windowId), CHANNELS.terminal.data, event),
        exit: (windowId, event) => emit(windowOf(windowId), CHANNELS.terminal.exit, event),
        control: (windowId, event) => emit(windowOf(windowId), CHANNELS.terminal.controlChanged, event),
      },
    });
    onAppWindowClosed(({ id }) => manager?.releaseWindowTerminals(id));
    return { terminals: manager, terminalFileEvidence };
  },
  shutdown: { terminals: ({ urgent }) => manager?.shutdownTerminals(...(urgent ? [0] : [])) },
};

import type { DesktopShell } from '../../desktop/shell.ts';
import { isE2eTestRuntime } from '../../shared/development-env-policy.ts';

// End-to-end runs open windows behind each other and on screens that nobody looks at. Their pages behave as if each of
// them had the focus, or what a test sees would depend on which window came last.
export function installTestModeHooks(
  shell: Pick<DesktopShell, 'openWindow'>,
  { isPackaged, environment = process.env }: { isPackaged: boolean; environment?: NodeJS.ProcessEnv },
): void {
  if (isPackaged || !isE2eTestRuntime(environment)) return;
  const openWindow = shell.openWindow.bind(shell);
  shell.openWindow = async (options) => {
    const window = await openWindow(options);
    try {
      const session = await window.contents.debug();
      await session.send('Emulation.setFocusEmulationEnabled', { enabled: true });
    } catch (error) {
      if (!window.contents.destroyed) {
        console.error('Test page focus emulation failed', error);
        process.exit(1);
      }
    }
    return window;
  };
}

import { resolveEnvBackedBoolean } from '../../shared/env-backed-settings.ts';
import { scrubPackagedProcessEnv } from '../../shared/development-env-policy.ts';
import { browserProxyArguments } from '../permissions/network/upstream-proxy/host-proxy.ts';
import { readEarlySettings } from './early-settings.ts';
import { removeStaleDevelopmentShortcut, type StartMenuShortcuts } from './stale-shortcut.ts';
import { anchorWorkingDirectory } from './working-directory.ts';

// What must be settled before the browser starts and before anything reads the working directory or the environment.
export interface ShellPreparation {
  readonly name: string;
  readonly workspace: string;
  // How the browser that shows the windows is to be started.
  readonly browserArguments: readonly string[];
}

export interface PreparationNeeds {
  readonly isPackaged: boolean;
  readonly platform?: NodeJS.Platform;
  readonly environment?: NodeJS.ProcessEnv;
  readonly shortcuts?: StartMenuShortcuts;
}

export function prepareBeforeReady(needs: PreparationNeeds): ShellPreparation {
  const { isPackaged, platform = process.platform, environment = process.env, shortcuts } = needs;
  const workspace = anchorWorkingDirectory();
  const browserArguments = [
    ...displayArguments(platform, environment),
    ...(usesGraphicsCard(platform, environment) ? [] : ['--disable-gpu']),
    ...browserProxyArguments(environment),
  ];
  if (platform === 'win32' && !isPackaged) removeStaleDevelopmentShortcut(shortcuts);
  if (isPackaged) {
    scrubPackagedProcessEnv(environment);
    environment.NODE_ENV = 'production';
  }
  return { name: 'Qor', workspace, browserArguments };
}

// Linux inside Windows offers two displays, and the browser does not find the better one by itself.
function displayArguments(platform: NodeJS.Platform, environment: NodeJS.ProcessEnv): string[] {
  if (platform !== 'linux' || !environment.WSL_DISTRO_NAME) return [];
  if (environment.WAYLAND_DISPLAY) return ['--ozone-platform-hint=wayland'];
  return environment.DISPLAY ? ['--ozone-platform-hint=x11'] : [];
}

function usesGraphicsCard(platform: NodeJS.Platform, environment: NodeJS.ProcessEnv): boolean {
  const stored = readEarlySettings().system?.hardwareAcceleration;
  const setting = typeof stored === 'boolean' ? stored : undefined;
  return resolveEnvBackedBoolean('system.hardwareAcceleration', setting, environment, platform === 'darwin');
}

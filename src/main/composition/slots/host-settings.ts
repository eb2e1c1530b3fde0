import { registerShutdownBudget } from '../../lifecycle/shutdown-state.ts';
import { logsDir, pruneLogsByAge } from '../../logging/log-files.ts';
import type { CompositionModule } from '../module.ts';

interface SettingsReader {
  get(section: 'diagnostics' | 'system'): Readonly<Record<string, unknown>>;
}

// What the host itself reads of the settings as soon as there are any.
export const hostSettings: CompositionModule = {
  name: 'host-settings',
  boot(context) {
    const { settingsService } = context as { settingsService?: SettingsReader };
    if (!settingsService) return;
    registerShutdownBudget(() => settingsService.get('system').shutdownCleanupTimeoutMs);
    try {
      pruneLogsByAge(logsDir(), settingsService.get('diagnostics').logRetentionDays);
    } catch {
      // There may be no log folder yet, and old logs are no reason not to start.
    }
  },
};

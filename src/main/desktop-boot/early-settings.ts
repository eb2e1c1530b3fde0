import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { isRecord } from '../../shared/is-record.ts';
import { qorHome } from '../home/qor-home.ts';

// Some settings decide how the first window looks and how the browser starts, before anything else may read or repair
// the settings. This reads only, and answers nothing where it finds nothing usable.
type EarlySettings = Readonly<Record<string, Readonly<Record<string, unknown>> | undefined>>;

const MAX_BYTES = 8 * 1024 * 1024;

export function readEarlySettings(home: string = qorHome()): EarlySettings {
  for (const path of [join(home, 'config', 'settings.json'), join(home, 'settings.json')]) {
    try {
      const text = readFileSync(path, 'utf8');
      const settings: unknown = text.length <= MAX_BYTES ? JSON.parse(text) : undefined;
      if (!isRecord(settings)) return {};
      return Object.fromEntries(Object.entries(settings).filter(([, section]) => isRecord(section))) as EarlySettings;
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'ENOENT') return {};
    }
  }
  return {};
}

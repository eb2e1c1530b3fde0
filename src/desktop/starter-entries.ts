// Installing our pages makes the browser write a starter into the desktop's menus. It would open the pages without the
// application behind them, so it goes again.
import { readdir, readFile, rm } from 'node:fs/promises';
import { homedir } from 'node:os';
import path from 'node:path';

export async function removeStarterEntries(profilePath: string): Promise<void> {
  if (process.platform !== 'linux') return;
  const data = process.env.XDG_DATA_HOME || path.join(homedir(), '.local/share');
  for (const folder of [path.join(data, 'applications'), path.join(homedir(), '.gnome/apps')]) {
    for (const name of await readdir(folder).catch(() => [])) {
      if (!/^(chrome|msedge)-.*\.desktop$/.test(name)) continue;
      const file = path.join(folder, name);
      const text = await readFile(file, 'utf8').catch(() => '');
      if (!text.includes(`--user-data-dir=${profilePath}`)) continue; // one of the user's own
      await rm(file, { force: true });
      const icon = path.basename(name, '.desktop');
      for (const size of ['32x32', '48x48', '128x128', '256x256'])
        await rm(path.join(data, 'icons/hicolor', size, 'apps', `${icon}.png`), { force: true });
    }
  }
}

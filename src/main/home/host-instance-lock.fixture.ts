// A host that owns its home, whose file tools then read everything in it, and that lives until it is killed.
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { acquireHostInstanceLock } from './host-instance-lock.ts';
import { qorHome } from './qor-home.ts';

try {
  await acquireHostInstanceLock();
  for (const entry of readdirSync(qorHome(), { recursive: true, withFileTypes: true })) {
    if (entry.isFile()) readFileSync(join(entry.parentPath, entry.name));
  }
  process.stdout.write('owner\n');
  setInterval(() => {}, 60_000);
} catch (error) {
  process.stdout.write(`${(error as { code?: string }).code}\n`);
}

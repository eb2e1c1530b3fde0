import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { TestContext } from 'node:test';

/** A folder for one test, which takes it for the user's home of Qor. */
export function temporaryHome(t: TestContext): string {
  const home = mkdtempSync(join(tmpdir(), 'qor-home-'));
  const before = process.env.QOR_HOME;
  process.env.QOR_HOME = home;
  t.after(() => {
    if (before === undefined) delete process.env.QOR_HOME;
    else process.env.QOR_HOME = before;
    rmSync(home, { recursive: true, force: true });
  });
  return home;
}

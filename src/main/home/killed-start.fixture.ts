// A start of the home that is killed at its nth change of the disk, in the middle of a write where it is one.
import fs from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';

const [, , killedAt, resourcePath] = process.argv as [string, string, string, string];
let left = Number(killedAt);
const die = (): void => void process.kill(process.pid, 'SIGKILL');

const { writeFileSync, renameSync, linkSync, unlinkSync } = fs;
fs.writeFileSync = (file, data, options) => {
  const isLast = --left === 0;
  const text = Buffer.from(data as string);
  writeFileSync(file, isLast ? text.subarray(0, text.length / 2) : text, options);
  if (isLast) die();
};
const killedBefore = <A extends unknown[]>(change: (...values: A) => void) => {
  return (...values: A): void => {
    if (--left === 0) die();
    change(...values);
  };
};
fs.renameSync = killedBefore(renameSync);
fs.linkSync = killedBefore(linkSync);
fs.unlinkSync = killedBefore(unlinkSync);
syncBuiltinESMExports();

const { configureHostResources } = await import('../composition/host-resources.ts');
const { runHomePreconditions } = await import('./home-preconditions.ts');
configureHostResources({ resourcePath, isPackaged: false });
const { trust, diagnostics, upgradeMarkers } = await runHomePreconditions();
process.stdout.write(JSON.stringify({ trust, diagnostics, upgradeMarkers }), () => process.exit());

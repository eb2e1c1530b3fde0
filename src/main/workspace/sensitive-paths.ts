import { join } from 'node:path';
import { isPathWithin } from '../../shared/path-within.ts';
import { isSensitiveFile } from '../conversation/prompt/sensitive-files.ts';
import { qorHome } from '../home/qor-home.ts';
import { canonicalPathKey, pathKey } from './canonical-path.ts';

/**
 * Tells keys, passwords and what the application keeps for itself from the rest of a project. It takes real paths. Looking
 * up the application's folder costs time, so a list of files makes one test for all of them.
 */
export function sensitivePathTest(): (realPath: string) => boolean {
  const home = canonicalPathKey(qorHome());
  const isOurs = (key: string) => isPathWithin(home, key) && !isPathWithin(`${home}/workspace`, key);
  return (realPath) =>
    isSensitiveFile(realPath) ||
    isSensitiveFile(join(realPath, '-')) || // the path itself may be a folder of secrets
    isOurs(pathKey(realPath));
}

export const isSensitivePath = (realPath: string): boolean => sensitivePathTest()(realPath);

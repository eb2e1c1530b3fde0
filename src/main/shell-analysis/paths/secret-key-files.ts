/*
 * Gives the places of the secret key file, as a list that callers can compare paths with. Without
 * a configured path there is one default place. A configured path is listed as written and as the
 * file system resolves it, both free of glob characters, and the list is kept for each configured
 * text.
 */
import { realpathSync } from 'node:fs';
import { isAbsolute, join } from 'node:path';
import { SECRET_KEY_FILE_NAME, secretKeyFolder } from '../../secrets/desktop-key.ts';

const cache = new Map<string, readonly string[]>();

/** The file that opens every stored secret. The sandbox hides it by its name, which must therefore be no pattern. */
export function secretKeyFilePaths(configured = process.env.QOR_SECRET_KEY_FILE): readonly string[] {
  if (!configured) return [join(secretKeyFolder(), SECRET_KEY_FILE_NAME)];
  const known = cache.get(configured);
  if (known) return known;
  if (!isAbsolute(configured) || configured.includes('\0')) {
    throw new Error('QOR_SECRET_KEY_FILE must be an absolute file path');
  }
  assertLiteral(configured);
  const paths = [...new Set([configured, realPath(configured)])];
  // Only a success is kept, so a path that could not be resolved is tried again at the next call.
  cache.set(configured, paths);
  return paths;
}

function assertLiteral(path: string): void {
  if (/[*?[\]]/.test(path)) throw new Error('QOR_SECRET_KEY_FILE must not contain sandbox glob characters');
}

function realPath(path: string): string {
  let real: string;
  try {
    real = realpathSync(path);
  } catch (cause) {
    throw new Error('QOR_SECRET_KEY_FILE could not be resolved safely', { cause });
  }
  assertLiteral(real);
  return real;
}

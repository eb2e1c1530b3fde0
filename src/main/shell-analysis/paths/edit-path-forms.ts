// The forms in which rules about edits compare paths.
import path from 'node:path';
import { isPathWithin } from '../../../shared/path-within.ts';
import { applicationHome } from './sensitive-matcher.ts';
import { resolveShellOperandPath } from './canonical.ts';

/**
 * Composed and decomposed accents become equal through NFC. `/a//` turns into `/a`, while a lone
 * `/` stays, since a slash is cut only behind another character.
 */
const normalize = (target: string): string => {
  const slashed = process.platform === 'win32' ? target.replaceAll('\\', '/') : target;
  return slashed.normalize('NFC').replace(/(?<=.)\/+$/, '');
};

export const editPathForms = {
  resolve: (operand: string, folder: string): string => path.resolve(folder, operand),
  canonicalize: (operand: string, folder: string): string => resolveShellOperandPath(operand, folder),
  normalize,
  isInside: (folder: string, target: string): boolean => isPathWithin(normalize(folder), normalize(target)),
  /** The application's own folder that a path is or lies in. */
  protectedControlPath(target: string): string | undefined {
    const home = applicationHome();
    // The workspace below the home does not count as the application's own: `home/workspace/a`
    // gives undefined, `home/a` gives the home.
    const isOurs = isPathWithin(home, target) && !isPathWithin(`${home}/workspace`, target);
    return isOurs ? home : undefined;
  },
} as const;

// Windows reads some spellings of a path as another file than the one that was judged.
import type { PathEffect, ShellPathViolation } from '../contracts.ts';
import { createAdmissionMatcher } from './path-policy.ts';
import { canonicalizePolicyPath } from './canonical.ts';

/**
 * Finds `PROGRA~1` and `LONGNA~1.TXT`, but not `a~b`.
 */
const SHORT_NAME = /~\d+(?:\.|$)/;

export function checkWindowsNativePath(
  target: string,
  candidate: string,
  effect: PathEffect,
  canonicalize: (target: string) => string = canonicalizePolicyPath,
  platform: NodeJS.Platform = process.platform,
): ShellPathViolation | null {
  if (platform !== 'win32') return null;
  const slashed = target.replaceAll('\\', '/');
  const device = /^\/\/[?.]\//.exec(slashed)?.[0] ?? '';
  const names = slashed
    .slice(device.length)
    .replace(/^UNC\//i, '//')
    .split('/');
  // Cuts what comes after a colon and trailing dots and spaces, so `a.txt. ` becomes `a.txt`; only
  // a drive such as `C:` in first place keeps its colon.
  const plain = names.map((name, index) => {
    if (name === '.' || name === '..' || (index === 0 && /^[A-Za-z]:$/.test(name))) return name;
    return name.replace(/:.*$/s, '').replace(/[. ]+$/, '');
  });
  // `/c/Users/x` becomes `c:/Users/x`, the form in which the matcher is asked.
  const cleaned = plain.join('/').replace(/^\/([A-Za-z])(?=\/)/, '$1:');
  const match = createAdmissionMatcher(effect);
  // A match is reported before the doubt about the spelling, so that the answer names the pattern.
  const pattern = match(canonicalize(cleaned)) ?? match(cleaned);
  if (pattern) {
    return {
      kind: 'sensitive-path',
      reason: `Sensitive path: command operand ${candidate} matches ${pattern}`,
      path: target,
      candidate,
    };
  }
  // A name that the cutting changed is refused even when no pattern matched.
  const isAmbiguous = device !== '' || plain.some((name, index) => name !== names[index] || SHORT_NAME.test(name));
  if (!isAmbiguous) return null;
  return {
    kind: 'invalid-path',
    reason: `Shell path policy: ambiguous native path is not supported: ${candidate}`,
    path: target,
    candidate,
  };
}

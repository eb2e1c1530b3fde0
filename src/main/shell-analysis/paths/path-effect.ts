// What the effect of a command or tool on one path means for the policy.
import { posix, resolve } from 'node:path';
import { isPathWithin } from '../../../shared/path-within.ts';
import { qorHome } from '../../home/qor-home.ts';
import type { PathEffect } from '../contracts.ts';
import { canonicalizePolicyPath } from './canonical.ts';
import { comparisonForm } from './dialect.ts';
import { getPolicyHome } from './homes.ts';
import { applicationHome, createSensitivePathMatcher } from './sensitive-matcher.ts';

/** Whoever writes there decides what version control runs. */
const PROTECTED_FRAGMENTS = ['.git/hooks', '.git/config'];

const folded = (path: string) => comparisonForm(path).normalize('NFC').toLowerCase();

/** Of which of the application's control files a path is one; asked for writes. */
export function protectedControlClass(path: string): string | undefined {
  const key = folded(path);
  const fragment = PROTECTED_FRAGMENTS.find((each) => `${key}/`.includes(`/${each}/`));
  if (fragment) return fragment;
  const homes = [qorHome(), applicationHome()].map(folded);
  const workspace = key.split('/').includes('..')
    ? undefined
    : homes.map((home) => `${home}/workspace`).find((folder) => isPathWithin(folder, key));
  const configuration = folded(posix.join(getPolicyHome().replaceAll('\\', '/'), '.config/qor'));
  const isOurs = [...homes, configuration].some((folder) => isPathWithin(folder, key));
  if (isOurs && workspace === undefined) return 'application-home';
  const below = workspace === undefined ? key : key.slice(workspace.length);
  return below.split('/').includes('.qor') ? 'application-home' : undefined;
}

export interface ClassifiedPath {
  /** Joined with the working directory, before links are followed. */
  lexical: string;
  canonical: string;
  effect: PathEffect;
  secret: string | null;
  admissionDenial: string | null;
  /** The control file that a write would change. */
  protectedControl?: string;
  /** It reads as a path of the project and leads out of it. */
  projectEscape: boolean;
  deleteIntent?: true;
}

type FoundPath = Pick<ClassifiedPath, 'lexical' | 'canonical' | 'effect'>;

export function classifyPathEffect(
  root: string,
  canonicalize: (path: string) => string = canonicalizePolicyPath,
): (path: FoundPath) => ClassifiedPath {
  const matchersOf = (effect: PathEffect) => ({
    secret: createSensitivePathMatcher(effect, true, canonicalize),
    admission: createSensitivePathMatcher(effect, false, canonicalize),
  });
  const matchers = { read: matchersOf('read'), write: matchersOf('write') };
  const roots = [comparisonForm(resolve(root)), canonicalize(root)];
  const isInside = (path: string) => roots.some((folder) => isPathWithin(folder, comparisonForm(resolve(path))));
  const known = new Map<string, Omit<ClassifiedPath, keyof FoundPath>>();
  return (found) => {
    const { lexical, canonical, effect } = found;
    const key = JSON.stringify([effect, lexical, canonical]);
    let classes = known.get(key);
    if (!classes) {
      const { secret, admission } = matchers[effect];
      const control =
        effect === 'write' ? (protectedControlClass(lexical) ?? protectedControlClass(canonical)) : undefined;
      const readsAsInside = isInside(lexical) || lexical.split(/[/\\]/).includes('..');
      classes = {
        secret: secret(lexical) ?? secret(canonical),
        admissionDenial: admission(lexical) ?? admission(canonical),
        ...(control !== undefined && { protectedControl: control }),
        projectEscape: readsAsInside && !isInside(canonical),
      };
      known.set(key, classes);
    }
    return { ...found, ...classes };
  };
}

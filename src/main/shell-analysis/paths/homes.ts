// The folders that "~" may stand for. A shell goes by HOME, the system by the account: the policy knows all of them.
import { homedir, userInfo } from 'node:os';
import { posix, win32 } from 'node:path';
import { canonicalizePolicyPath } from './canonical.ts';
import { leadingTildeHome } from './leading-tilde.ts';

type Environment = Readonly<Record<string, string | undefined>>;

const NO_HOME = 'Cannot resolve home for path policy';

/** A whole path that is more than a root: "/" or "\" as a home would make everything part of it. */
export function isHomeAnchor(path: string | undefined, platform: NodeJS.Platform = process.platform): path is string {
  if (!path) return false;
  const rules = platform === 'win32' ? win32 : posix;
  const { root } = rules.parse(path);
  return rules.isAbsolute(path) && rules.resolve(path) !== root && (platform !== 'win32' || root.length > 1);
}

function accountHome(): string | undefined {
  try {
    return userInfo().homedir;
  } catch {
    return undefined; // an account without an entry, as in some containers
  }
}

const drivePath = ({ HOMEDRIVE, HOMEPATH }: Environment) => (HOMEDRIVE && HOMEPATH ? HOMEDRIVE + HOMEPATH : undefined);

export function policyHomeAnchors(
  environment: Environment = process.env,
  platform: NodeJS.Platform = process.platform,
): string[] {
  const candidates = [homedir(), environment.HOME];
  if (platform === 'win32' && !isHomeAnchor(candidates[0], platform)) {
    const { USERPROFILE } = environment;
    candidates.push(isHomeAnchor(USERPROFILE, platform) ? USERPROFILE : drivePath(environment));
  }
  candidates.push(accountHome());
  const anchors = new Map<string, string>();
  for (const path of candidates) {
    if (!isHomeAnchor(path, platform)) continue;
    const canonical = canonicalizePolicyPath(path);
    const key = platform === 'win32' ? canonical.toLowerCase() : canonical;
    if (!anchors.has(key)) anchors.set(key, path);
  }
  if (anchors.size === 0) throw new Error(NO_HOME);
  return [...anchors.values()];
}

export function getPolicyHome(
  environment: Environment = process.env,
  platform: NodeJS.Platform = process.platform,
): string {
  const { HOME, USERPROFILE } = environment;
  const ofWindows = platform === 'win32' ? [USERPROFILE, drivePath(environment)] : [];
  const home = [HOME, ...ofWindows, homedir(), ...(platform === 'win32' ? [] : [accountHome()])].find((path) =>
    isHomeAnchor(path, platform),
  );
  if (!home) throw new Error(NO_HOME);
  return home;
}

/** One path for each folder that a shell may take "~" for. */
export const expandShellTildePaths = (path: string): string[] =>
  leadingTildeHome(path) === undefined ? [path] : policyHomeAnchors().map((home) => home + path.slice(1));

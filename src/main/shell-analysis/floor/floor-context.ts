// What one judgement of a command line keeps while it lasts: answers about paths, and how much work was done.
import { createAdmissionMatcher } from '../paths/path-policy.ts';
import { createCachedCanonicalizer } from '../paths/canonical.ts';
import { isSessionReadPath } from '../paths/sensitive-matcher.ts';

const COUNTERS = [
  ...['frames', 'stages', 'lexes', 'transfers', 'walk', 'inventory', 'commands', 'feeder', 'code', 'coverage'],
  ...['codeNodes', 'codeWordLinks', 'codeSourceChars', 'codeTokenFacts', 'codeTokenUses', 'codeCoverage'],
  ...['codeRangeSteps', 'staticTokens', 'staticArguments', 'staticChars', 'staticNodes', 'staticViews'],
] as const;

export type FloorCounter = (typeof COUNTERS)[number];

export class ShellFloorContext {
  readonly pathDialect: 'bash' | 'powershell' | 'native';
  /** A path was met whose place in the file system is not known. */
  unresolvedPath = false;
  /** Findings from before the walk. */
  readonly retained: { sensitive: string | null; exfiltration: string | null } = {
    sensitive: null,
    exfiltration: null,
  };
  readonly visits = Object.fromEntries(COUNTERS.map((name) => [name, 0])) as Record<FloorCounter, number> & {
    staticTokens: number;
    staticChars: number;
  };
  readonly facts = new Map<string, unknown>();
  readonly canonicalize = createCachedCanonicalizer();
  readonly isSessionReadPath = isSessionReadPath;
  readonly match = createAdmissionMatcher('read');
  readonly matches = new Map<string, string | null>();

  constructor(pathDialect: ShellFloorContext['pathDialect'] = 'bash') {
    this.pathDialect = pathDialect;
  }

  matchPath(target: string): string | null {
    let found = this.matches.get(target);
    if (found === undefined) {
      found = this.match(target);
      this.matches.set(target, found);
    }
    return found;
  }
}

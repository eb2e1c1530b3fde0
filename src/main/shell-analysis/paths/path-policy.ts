// What the judgements of command lines ask about paths.
import { join } from 'node:path';
import { isPathWithin } from '../../../shared/path-within.ts';
import type { PathEffect } from '../contracts.ts';
import { createFileMatchers } from './file-admission.ts';
import { expandShellTildePaths } from './homes.ts';
import { applicationHome } from './sensitive-matcher.ts';
import { SENSITIVE_HOME_LOCATIONS } from './sensitive-table.ts';

export { expandShellTildePaths };

/** Answers the pattern that refuses a path to agents. */
export const createAdmissionMatcher = (effect: PathEffect): ((target: string) => string | null) =>
  createFileMatchers(effect).admissionDenied;

/** A search that begins here passes places of secrets. */
export function holdsSensitiveLocation(folder: string): boolean {
  const bases = { 'qor-home': [applicationHome()], home: expandShellTildePaths('~'), root: ['/'] };
  return SENSITIVE_HOME_LOCATIONS.some(({ anchor, segments }) =>
    bases[anchor].some((base) => isPathWithin(folder, join(base, ...segments))),
  );
}

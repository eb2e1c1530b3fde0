/*
 * Creates the parent folder of the home, has the DACLs of the home and its protected directories
 * read back in one call, and judges the answers in order, the home first and the workspace last. A
 * judge that cannot accept a directory throws, and the single catch turns this into a result with
 * enforcement 'none', so callers get a value and not an exception. Repairs and diagnostics gather
 * in one object that the judges fill as they go, so a refusal still carries what earlier
 * directories reported.
 */
import { mkdirSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { errorMessageOf } from '../../../shared/error-message.ts';
import type { ExtraPrincipal, QorHomePrivacyCategory, QorHomePrivacyResult } from '../privacy-result.ts';
import { QOR_HOME_PROTECTED_DIRECTORIES, QOR_HOME_RUNTIME_DIRECTORY } from '../qor-home.ts';
import {
  ADMINISTRATORS_SID,
  isOwnedByUser,
  isOwnerOnlyDacl,
  isWindowsHomeRootForeignTraversal,
  isWindowsWorkspaceForeignWriter,
  SYSTEM_SID,
  windowsGrantingRules,
  type WindowsAccessRule,
} from './access-rules.ts';
import { readWindowsDirectoryDacls, type DirectoryDaclReadBack, type WindowsTools } from './directory-dacls.ts';

// Closes the home to other accounts at the start, and says what stands in the way where it cannot. Judged with recorded
// answers only: it has not run on Windows yet.
const SID = /^S-1-[0-9-]+$/;

/**
 * Carries its own category to the catch, where it takes precedence over the category of the
 * current phase. A plain Error thrown by a judge is reported under the phase's category instead.
 */
class Refusal extends Error {
  readonly category: QorHomePrivacyCategory;
  readonly extraPrincipals: readonly ExtraPrincipal[] | undefined;

  constructor(category: QorHomePrivacyCategory, reason: string, extraPrincipals?: readonly ExtraPrincipal[]) {
    super(reason);
    this.category = category;
    this.extraPrincipals = extraPrincipals;
  }
}

interface Findings {
  readonly repairs: string[];
  readonly diagnostics: string[];
}

export function ensureWindowsHomePrivate(tools: WindowsTools, home: string): QorHomePrivacyResult {
  const findings: Findings = { repairs: [], diagnostics: [] };
  // These two track progress for the catch. A failing mkdirSync reports 'directory-failed' for the
  // home; a failing read-back still names the home, because the loop has not moved failedPath yet.
  let failedPath = home;
  let category: QorHomePrivacyCategory = 'directory-failed';
  try {
    mkdirSync(dirname(home), { recursive: true });
    category = 'read-back-failed';
    // The home has to stay at index 0: answers are matched to paths by position, and answers[0]
    // supplies both the reference SID and the workspace facts.
    const paths = [home, ...QOR_HOME_PROTECTED_DIRECTORIES.map((name) => join(home, name))];
    const answers = readWindowsDirectoryDacls(tools, paths, true, join(home, QOR_HOME_RUNTIME_DIRECTORY));
    const sid = answers[0]?.currentUserSid;
    for (const [index, path] of paths.entries()) {
      failedPath = path;
      const answer = answers[index];
      if (!answer) throw new Error(`Directory "${path}" DACL read-back missing`);
      judgeDirectory(answer, sid, path === home, findings);
    }
    failedPath = join(home, 'workspace');
    // The assertions hold because the loop judged index 0 first: a missing answer or an undefined
    // SID has already thrown there.
    judgeWorkspace(answers[0]!, sid!, findings);
    return { enforcement: 'win32-dacl', home, sid: sid!, ...notEmpty(findings) };
  } catch (error) {
    const refusal = error instanceof Refusal ? error : undefined;
    return {
      enforcement: 'none',
      home,
      failedPath,
      category: refusal?.category ?? category,
      reason: errorMessageOf(error),
      ...(refusal?.extraPrincipals && { extraPrincipals: refusal.extraPrincipals }),
      ...notEmpty(findings),
    };
  }
}

/**
 * Spreading false adds nothing, so an empty list leaves its key out of the result altogether.
 */
const notEmpty = ({ repairs, diagnostics }: Findings): Partial<Findings> => ({
  ...(repairs.length > 0 && { repairs }),
  ...(diagnostics.length > 0 && { diagnostics }),
});

/**
 * Findings are pushed only after the last check has passed, so a refused directory adds none of
 * its own. The order of the checks decides which category is reported when several would fail.
 */
function judgeDirectory(
  answer: DirectoryDaclReadBack,
  user: string | undefined,
  isHome: boolean,
  { repairs, diagnostics }: Findings,
): void {
  const { path, rules } = answer;
  if (answer.error !== undefined) throw new Refusal(answer.category ?? 'read-back-failed', answer.error);
  if (user === undefined || !SID.test(user) || answer.currentUserSid !== user) {
    throw new Refusal('identity-failed', 'Current account SID read-back is invalid');
  }
  // A missing list fails here as well, since undefined is negated to true. An empty list gets
  // through and is left to the owner-only check below.
  if (!rules?.every(({ sid }) => SID.test(sid))) throw new Error('Directory DACL rules read-back is invalid');
  const ownership = { ownerSid: answer.ownerSid ?? '', elevated: answer.elevated === true };
  if (!isOwnedByUser(ownership, user)) {
    throw new Refusal('invalid-owner-grant', 'Directory is owned by another account');
  }
  const foreign = windowsGrantingRules(rules).filter(({ sid }) => sid !== user);
  // Only the home itself may keep foreign traversal rules; in a protected directory the same rule
  // counts as an extra principal.
  const passing = isHome ? foreign.filter(isWindowsHomeRootForeignTraversal) : [];
  const extra = extraPrincipalsOf(foreign.filter((rule) => !passing.includes(rule)));
  if (extra.length > 0) {
    throw new Refusal('extra-principals', 'Remove the extra principal entries or move QOR_HOME', extra);
  }
  if (!answer.protected) throw new Refusal('not-protected', 'Directory DACL is not protected against inheritance');
  // The tolerated rules are taken out before the strict check, or they would fail it. They are
  // matched by object identity, so windowsGrantingRules has to hand back the same rule objects it
  // was given.
  if (!isOwnerOnlyDacl({ ...ownership, rules: rules.filter((rule) => !passing.includes(rule)) }, user)) {
    const reason = 'Directory DACL is not owner-only FullControl with object and container inheritance';
    throw new Refusal('invalid-owner-grant', reason);
  }
  if (passing.length > 0) diagnostics.push(`Directory "${path}" has foreign read-only access: ${sidsOf(passing)}`);
  if (answer.repaired) repairs.push(path);
  if (answer.skippedLinks) {
    diagnostics.push(`Directory "${path}" repair skipped ${answer.skippedLinks} link entries`);
  }
  diagnostics.push(...(answer.cleanupWarnings ?? []));
}

/**
 * Judged more leniently than the protected directories: SYSTEM and Administrators are exempt,
 * other readers are merely reported, and only a foreign writer refuses the home. The reports above
 * that check are pushed first, so they survive a refusal.
 */
function judgeWorkspace(home: DirectoryDaclReadBack, user: string, { diagnostics }: Findings): void {
  const report = (text: string) => diagnostics.push(`Directory "workspace" ${text}`);
  if (home.workspaceState === 'rewritten') report('re-inherited from the protected root');
  if (home.workspaceState === 'unavailable') report('could not be opened to check its inheritance');
  if (home.workspaceLink) report('is a link or junction; its entries were not checked');
  const foreign = windowsGrantingRules(home.workspaceRules ?? []).filter(
    ({ sid }) => ![user, SYSTEM_SID, ADMINISTRATORS_SID].includes(sid),
  );
  const writers = extraPrincipalsOf(foreign.filter((rule) => isWindowsWorkspaceForeignWriter(rule, user)));
  if (writers.length > 0) {
    throw new Refusal('workspace-extra-principals', 'Another account can write to the workspace', writers);
  }
  if (foreign.length > 0) report(`has foreign read-only access: ${sidsOf(foreign)}`);
}

const sidsOf = (rules: readonly WindowsAccessRule[]): string => [...new Set(rules.map(({ sid }) => sid))].join(', ');

/**
 * Merges the rules of one SID into one entry. An inherited and an explicit rule for S-1-1-0 give a
 * single principal with explicit true, named after the first rule that has an account.
 */
function extraPrincipalsOf(rules: readonly WindowsAccessRule[]): readonly ExtraPrincipal[] {
  return [...Map.groupBy(rules, ({ sid }) => sid)].map(([sid, own]) => {
    const account = own.find((rule) => rule.account)?.account;
    return { sid, ...(account && { account }), explicit: own.some(({ isInherited }) => !isInherited) };
  });
}

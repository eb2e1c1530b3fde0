import type { WindowsAccessList, WindowsPathFacts } from '../windows-backend.ts';

// Who may do what, read from access lists of Windows. Pure judgement over records: tested with records from other
// systems, as nothing of this folder has run on Windows yet.
export interface WindowsAccessRule {
  readonly sid: string;
  readonly account?: string;
  /** 0 allows, 1 denies. */
  readonly accessControlType: number;
  readonly fileSystemRights: number;
  /** 1 for folders, 2 for files. */
  readonly inheritanceFlags: number;
  /** 1 for one level only, 2 for children only. */
  readonly propagationFlags: number;
  readonly isInherited: boolean;
}

export const SYSTEM_SID = 'S-1-5-18';
export const ADMINISTRATORS_SID = 'S-1-5-32-544';

const FULL_CONTROL = 2_032_127;
/** Read, execute and wait: what others may hold on the home itself, so that they can pass through. */
export const READ_ONLY_RIGHTS = 1_179_817;

const DENY = 1;
const REPARSE_POINT = 0x400;
const GENERIC_RIGHTS = [
  [0x80000000, 0x120089],
  [0x40000000, 0x120116],
  [0x20000000, 0x1200a0],
  [0x10000000, 0x1f01ff],
] as const;

export function mapWindowsGenericRights(mask: number): number {
  const own = mask & 0x0fffffff;
  return GENERIC_RIGHTS.reduce((rights, [generic, file]) => (mask & generic ? rights | file : rights), own) >>> 0;
}

export function windowsOwnerRules({ nullDacl, aces }: WindowsAccessList): readonly WindowsAccessRule[] {
  if (nullDacl) throw new Error('Unrestricted directory DACL');
  return aces.map(({ type, flags, mask, sid, account }) => {
    if ((type !== 0 && type !== DENY) || sid === null) throw new Error('Unsupported directory DACL entry');
    return {
      sid,
      ...(account && { account }),
      accessControlType: type,
      fileSystemRights: mask | 0,
      inheritanceFlags: (flags & 0x02 ? 1 : 0) | (flags & 0x01 ? 2 : 0),
      propagationFlags: (flags & 0x04 ? 1 : 0) | (flags & 0x08 ? 2 : 0),
      isInherited: (flags & 0x10) !== 0,
    };
  });
}

export const windowsGrantingRules = (rules: readonly WindowsAccessRule[]): readonly WindowsAccessRule[] =>
  rules.filter(({ accessControlType }) => accessControlType !== DENY);

export interface DirectoryOwnership {
  readonly ownerSid: string;
  readonly elevated: boolean;
  readonly rules: readonly WindowsAccessRule[];
}

export const isOwnedByUser = ({ ownerSid, elevated }: Omit<DirectoryOwnership, 'rules'>, user: string): boolean =>
  ownerSid === user || (elevated && ownerSid === ADMINISTRATORS_SID);

export function isOwnerOnlyDacl(ownership: DirectoryOwnership, user: string): boolean {
  const [rule, ...others] = windowsGrantingRules(ownership.rules);
  return (
    isOwnedByUser(ownership, user) &&
    rule?.sid === user &&
    others.length === 0 &&
    rule.fileSystemRights === FULL_CONTROL &&
    rule.inheritanceFlags === 3 &&
    rule.propagationFlags === 0 &&
    !rule.isInherited
  );
}

const isReadOnly = ({ fileSystemRights }: WindowsAccessRule): boolean =>
  (mapWindowsGenericRights(fileSystemRights) & ~READ_ONLY_RIGHTS) === 0;

/** Lets another account pass through the home, but see nothing in it. */
export const isWindowsHomeRootForeignTraversal = (rule: WindowsAccessRule): boolean =>
  rule.accessControlType === 0 && rule.inheritanceFlags === 0 && isReadOnly(rule);

export const isWindowsWorkspaceForeignWriter = (rule: WindowsAccessRule, user: string): boolean =>
  rule.accessControlType === 0 && ![user, SYSTEM_SID, ADMINISTRATORS_SID].includes(rule.sid) && !isReadOnly(rule);

export function isWindowsHomeRootSafe(facts: WindowsPathFacts): boolean {
  const user = facts.currentUserSid;
  if (!user || !facts.dacl?.protected || facts.dacl.nullDacl) return false;
  const granting = windowsGrantingRules(windowsOwnerRules(facts.dacl));
  const own = granting.filter(({ sid }) => sid === user);
  const foreign = granting.filter(({ sid }) => sid !== user);
  return isOwnerOnlyDacl(ownershipOf(facts, own), user) && foreign.every(isWindowsHomeRootForeignTraversal);
}

export function isProtectedOwnerOnly(facts: WindowsPathFacts): boolean {
  const { dacl, currentUserSid } = facts;
  if (!currentUserSid || !dacl?.protected || dacl.nullDacl) return false;
  return isOwnerOnlyDacl(ownershipOf(facts, windowsOwnerRules(dacl)), currentUserSid);
}

const ownershipOf = (
  { dacl, elevated }: WindowsPathFacts,
  rules: readonly WindowsAccessRule[],
): DirectoryOwnership => ({
  ownerSid: dacl!.owner,
  elevated: elevated === true,
  rules,
});

/** The root still has what a new folder of the user inherits: it can be closed without taking anything from anybody. */
export function isWindowsHomeRootRepairable(facts: WindowsPathFacts): boolean {
  const { dacl, currentUserSid: user } = facts;
  if (!facts.exists || !facts.directory || isReparsePoint(facts) || !dacl || dacl.nullDacl) return false;
  const isPlain = ({ type, flags, sid }: WindowsAccessList['aces'][number]) =>
    (flags & 0x10) !== 0 || (type === 0 && sid === user);
  const isExpected = ({ sid }: WindowsAccessList['aces'][number]) =>
    sid !== null && [user, SYSTEM_SID, ADMINISTRATORS_SID].includes(sid);
  return (
    dacl.owner === user &&
    !dacl.protected &&
    dacl.aces.every((ace) => isPlain(ace) && isExpected(ace)) &&
    dacl.aces.some(({ sid }) => sid === user)
  );
}

export const isReparsePoint = ({ reparseTag = 0, attributes = 0 }: WindowsPathFacts): boolean =>
  reparseTag !== 0 || (attributes & REPARSE_POINT) !== 0;

/** Neither the path nor a folder above it leads somewhere else, or might. */
export const isFreeOfLinks = (facts: WindowsPathFacts): boolean =>
  [...(facts.ancestors ?? []), facts].every((component) => component.exists !== null && !isReparsePoint(component));

export function windowsObjectKey({ volumeSerial, fileId }: WindowsPathFacts): string {
  if (!volumeSerial || !fileId) throw new Error('Windows object identity is missing');
  return `${volumeSerial}:${fileId}`;
}

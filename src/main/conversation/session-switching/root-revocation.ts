/*
 * Takes a folder and what lies in it away from a conversation, except for what a kept root covers.
 * One predicate decides for the project root and for the folders of the session and the turn. When
 * the project itself goes, its work is revoked first, the lists are filtered next, and the project
 * is bound anew last. Asking whether a removal would abort the turn changes nothing.
 */
import { posix, win32 } from 'node:path';
import { CodedError } from '../../../shared/coded-error.ts';
import { isPathWithin } from '../../../shared/path-within.ts';
import { projectRootKey } from '../../../shared/project-names.ts';
import type { RootRevocationOptions, RootRevocationResult } from '../contracts.ts';
import type { ConversationLoop } from '../conversation-loop.ts';
import { bindProject } from './project-binding.ts';

// The user takes a folder out of the workspace while a conversation works in it.

const WINDOWS_PATH = /^(?:[a-z]:[\\/]|[\\/]{2})/i;

/**
 * A drive letter or two leading slashes choose the Windows rules whatever the platform, so the
 * form of the path decides.
 */
const comparable = (path: string): string | undefined =>
  projectRootKey((WINDOWS_PATH.test(path) ? win32 : posix).normalize(path));

/** Tells which folders go with the root: those in it that are not kept. */
export function revocationOf(
  root: string,
  { preserveRoots = [] }: RootRevocationOptions = {},
): (path: string) => boolean {
  const isUnder = (folder: string, path: string) => {
    const [outer, inner] = [comparable(folder), comparable(path)];
    // A path without a key lies under nothing, so it is neither revoked nor kept.
    return outer !== undefined && inner !== undefined && isPathWithin(outer, inner);
  };
  return (path) => isUnder(root, path) && !preserveRoots.some((kept) => isUnder(kept, path));
}

export function wouldWorkspaceRootRemovalAbortTurn(
  loop: ConversationLoop,
  root: string,
  options?: RootRevocationOptions,
): boolean {
  const { sessionProjectRoot: bound, sessionProjectName: name, sessionProjectIsDefault: isDefault } = loop;
  const inconsistent = () =>
    new CodedError('project-binding-inconsistent', 'Active turn project binding is inconsistent');
  if (bound === null) {
    // Throws because a plain false would be read as nothing to abort.
    if (name !== null || isDefault) throw inconsistent();
    return false;
  }
  if (bound === '' || bound.includes('\0') || !(posix.isAbsolute(bound) || win32.isAbsolute(bound))) {
    throw new CodedError('project-root-unresolved', 'Active turn project root cannot be resolved');
  }
  // Only a definite false contradicts the flag; without the host's check the answer is undefined
  // and passes.
  if (isDefault && loop.deps.isDefaultProjectRoot?.(bound) === false) throw inconsistent();
  return revocationOf(root, options)(bound);
}

export function revokeWorkspaceRoot(
  loop: ConversationLoop,
  root: string,
  options?: RootRevocationOptions,
): RootRevocationResult {
  if (projectRootKey(root) === undefined) {
    return { sessionDirectoriesRemoved: 0, turnDirectoriesRemoved: 0, projectRebound: false };
  }
  const isRevoked = revocationOf(root, options);
  const before = bindingOf(loop);
  const { sessionAdditionalDirectories: sessionBefore, turnAdditionalDirectories: turnBefore } = loop;
  // This can throw, so it runs before the first change to the loop.
  const isProjectRevoked = wouldWorkspaceRootRemovalAbortTurn(loop, root, options);
  if (isProjectRevoked) loop.revokeProjectWork();

  const remaining = sessionBefore.filter((path) => !isRevoked(path));
  loop.sessionAdditionalDirectories = remaining;
  loop.turnAdditionalDirectories = turnBefore.filter((path) => !isRevoked(path));
  if (isProjectRevoked) {
    bindProject(loop, loop.getSessionProjectContext());
    // Binding has cut the list down to the new root, so the folders that survived are added back
    // behind it.
    for (const path of remaining) loop.addSessionAdditionalDirectory(path);
  }

  // The old project root sits in the list as well: revoking /work/a with /work/a/deep beside it
  // counts 2.
  const sessionDirectoriesRemoved = sessionBefore.length - remaining.length;
  const turnDirectoriesRemoved = turnBefore.length - loop.turnAdditionalDirectories.length;
  if (isProjectRevoked || sessionDirectoriesRemoved + turnDirectoriesRemoved > 0) {
    loop.deps.broadcastPermissionConfigChanged?.();
  }
  // A project that was revoked but came out of the binding unchanged is not reported as rebound.
  return {
    sessionDirectoriesRemoved,
    turnDirectoriesRemoved,
    projectRebound: isProjectRevoked && bindingOf(loop) !== before,
  };
}

const bindingOf = (loop: ConversationLoop): string =>
  JSON.stringify([loop.sessionProjectRoot, loop.sessionProjectName, loop.sessionProjectIsDefault]);

import { lstatSync } from 'node:fs';
import { join } from 'node:path';
import { errorMessageOf } from '../../shared/error-message.ts';
import type { QorHomeBoundaryError } from './home-errors.ts';
import {
  isQorHomeBoundaryCategory,
  type ExtraPrincipal,
  type QorHomePrivacyFailure,
  type QorHomePrivacyResult,
} from './privacy-result.ts';
import { QOR_HOME_RUNTIME_DIRECTORY, qorHome } from './qor-home.ts';
import { windowsHomeBackend } from './windows-backend.ts';

// What the start found out about who may open the home, and what is refused or allowed because of it.
let atBoot: QorHomePrivacyResult | undefined;
let withoutIsolation = false;
let reportRefusal: ((text: string) => void) | undefined;

export function setQorHomePrivacyAtBoot(result: QorHomePrivacyResult): void {
  atBoot = result;
}

export const getQorHomePrivacyFailure = (): QorHomePrivacyFailure | undefined =>
  atBoot?.enforcement === 'none' ? atBoot : undefined;

/** A configuration folder that could not be verified is shown like any other failure of the home's privacy. */
export function qorHomeBoundaryFailure(home: string, error: QorHomeBoundaryError): QorHomePrivacyFailure {
  const category = /\blink\b|not a (?:directory|regular file)/.test(error.message)
    ? 'boundary-link'
    : 'boundary-unlisted';
  return { enforcement: 'none', home, failedPath: error.path, category, reason: errorMessageOf(error) };
}

export function isQorHomeBoundaryUnverifiedAtBoot(): boolean {
  const failure = getQorHomePrivacyFailure();
  return failure !== undefined && isQorHomeBoundaryCategory(failure.category);
}

/** The user's word, for as long as the process lives. */
export function approveExtensionsWithoutIsolation(): void {
  withoutIsolation = true;
}

export const areExtensionsWithoutIsolationApproved = (): boolean => withoutIsolation;

export function setQorHomePrivacyRefusalReporter(reporter: ((text: string) => void) | undefined): void {
  reportRefusal = reporter;
}

/** Programs are only run from a runtime folder that nobody else can change. */
export function assertQorHomeRuntimeBoundary(home: string = qorHome()): void {
  const runtime = join(home, QOR_HOME_RUNTIME_DIRECTORY);
  const windows = windowsHomeBackend();
  if (windows ? windows.isOwnerOnlyFolder(runtime) : isRealFolder(runtime)) return;
  const failure = getQorHomePrivacyFailure();
  if (windows && (failure || !windows.isRootSafe(home))) {
    const detail = failure
      ? `${failure.category}, ${failure.failedPath ?? failure.home}`
      : `home ${home} is not protected`;
    throw new Error(
      `Qor runtime folder ${runtime} is unavailable because QOR_HOME protection is not established (${detail}). ` +
        'Fix the folder permissions shown in Settings > Permissions, then restart Qor.',
    );
  }
  throw new Error(`Qor runtime folder ${runtime} is missing, a link, or not protected; restart Qor to recreate it`);
}

const isRealFolder = (path: string): boolean => lstatSync(path, { throwIfNoEntry: false })?.isDirectory() === true;

/** On Windows a confined extension is kept out of the home by its access lists; elsewhere the sandbox does it. */
export function assertQorHomePrivacyForConfinement(): void {
  if (!windowsHomeBackend()) return;
  if (atBoot?.enforcement !== 'win32-dacl' && atBoot?.enforcement !== 'none') {
    throw new Error(
      'Extension confinement refused: home privacy not established (boot did not publish QOR_HOME protection)',
    );
  }
  const failure = getQorHomePrivacyFailure();
  if (!failure) return;
  const text = refusalText(failure);
  reportRefusal?.(text);
  throw new Error(text);
}

function refusalText({ category, failedPath, home, extraPrincipals = [] }: QorHomePrivacyFailure): string {
  const detail = isQorHomeBoundaryCategory(category) ? category : `${category}, ${failedPath ?? home}`;
  const principals = extraPrincipals.length > 0 ? ` Extra principals: ${extraPrincipals.map(named).join(', ')}.` : '';
  return (
    `Extension isolation is off: QOR_HOME privacy could not be established (${detail}). ` +
    `Approve running without isolation in Settings > Permissions, or fix the folder permissions.${principals}`
  );
}

const named = ({ sid, account }: ExtraPrincipal): string => (account ? `${sid} (${account})` : sid);

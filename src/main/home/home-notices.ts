/*
 * Turns the outcome of a start into notices for the user. `notifyHomeOutcome` goes through
 * preserved files, repaired folders and content that waits for a review, one after the other, and
 * they all deliver through `tell`, which reports whether the notice was accepted. Only the repairs
 * use that answer: an accepted one is acknowledged to the Windows backend, a refused one is left
 * for the next start. The two builders at the end deliver nothing themselves; they return a notice
 * for their caller to show.
 */
import { basename, join } from 'node:path';
import { t } from '../../i18n/runtime.ts';
import { CodedError } from '../../shared/coded-error.ts';
import { errorMessageOf } from '../../shared/error-message.ts';
import type { SettingsTab } from '../../shared/settings/settings-tabs.ts';
import { createLogger } from '../logging/logger.ts';
import { displayPath } from './display-path.ts';
import type { ConfigTrustBoot } from './trust/config-trust.ts';
import type { QorHomeRefusal } from './home-errors.ts';
import type { HomeOutcome } from './home-preconditions.ts';
import { PRESERVED_PREFIX } from './configuration/legacy-cleanup.ts';
import { getQorHomePrivacyFailure } from './home-privacy.ts';
import type { QorHomePrivacyResult } from './privacy-result.ts';
import { QOR_HOME_CONFIGURATION_DIRECTORY, QOR_HOME_RUNTIME_DIRECTORY, qorHome } from './qor-home.ts';
import { windowsHomeBackend } from './windows-backend.ts';

// What the start found out or changed in the home is told once there is somebody to tell it to.
const log = createLogger('home');

/** The permissions begin with what waits for a review. */
const IN_REVIEW = { contextRef: { settingsTab: 'permissions' } } as const;

/**
 * `bypassFocusGate` is typed as the literal true, so no system notice can be built without it.
 */
export interface SystemNotice {
  readonly kind: 'system';
  readonly title: string;
  readonly body: string;
  readonly bypassFocusGate: true;
  /** Until the user closes it. */
  readonly sticky?: true;
  /** The page of the settings where the user can do something about it. */
  readonly contextRef?: { readonly settingsTab: SettingsTab };
}

/**
 * `deliver` may answer at once or later; `accepted` is what decides whether a repair counts as
 * seen.
 */
export interface NoticeContext {
  readonly isDesktop: boolean;
  readonly deliver: (notice: SystemNotice) => { readonly accepted: boolean } | Promise<{ readonly accepted: boolean }>;
}

/**
 * The steps are awaited in turn, so notices arrive in this order and an error from `deliver` keeps
 * the later ones from being told.
 */
export async function notifyHomeOutcome(outcome: HomeOutcome, context: NoticeContext): Promise<void> {
  await notifyConfigurationPreserved(outcome.diagnostics, context);
  await notifyHomeBoundaryRepairs(outcome.privacy, context);
  await notifyHomeContentPending(outcome.trust, context);
}

type Extras = Pick<SystemNotice, 'sticky' | 'contextRef'>;

/**
 * False means that nobody saw the notice, either because there is no desktop or because `deliver`
 * turned it down. Callers must not treat false as a failure.
 */
async function tell(context: NoticeContext, title: string, body: string, extras?: Extras): Promise<boolean> {
  if (!context.isDesktop) return false;
  return (await context.deliver({ kind: 'system', title, body, bypassFocusGate: true, ...extras })).accepted;
}

export async function notifyConfigurationPreserved(
  diagnostics: readonly string[],
  context: NoticeContext,
): Promise<void> {
  for (const text of diagnostics.filter((line) => line.startsWith(PRESERVED_PREFIX))) {
    // The rest of the line after the prefix is taken whole as the path. A diagnostic of the prefix
    // and `/h/settings.json.post-migration-1` gives that path, and its last part as the file name.
    // Changing the wording of these diagnostics therefore means changing `PRESERVED_PREFIX` with
    // it.
    const path = text.slice(PRESERVED_PREFIX.length);
    const body = t('homePrivacy.configurationPreserved', { file: basename(path), path });
    await tell(context, t('homePrivacy.configurationPreservedTitle'), body);
  }
}

export async function notifyHomeBoundaryRepairs(privacy: QorHomePrivacyResult, context: NoticeContext): Promise<void> {
  // Results of the `posix-mode` kind are not looked at for repairs; with the others, a missing
  // list counts as an empty one.
  if (privacy.enforcement === 'posix-mode') return;
  const title = t('homePrivacy.boundaryRepairedTitle');
  for (const path of privacy.repairs ?? []) {
    // The root is compared by its exact text and handled apart: its notice has no link to a
    // review, and its repair is not acknowledged even when the notice is accepted.
    if (path === privacy.home) {
      log.warn('boot: QOR_HOME root repaired: %s', path);
      await tell(context, title, t('homePrivacy.rootRepaired'));
      continue;
    }
    // Only the last part of the path is compared. `/h/runtime` gets the text for a reset and no
    // link to the settings; `/h/config` gets the general text and leads to the review.
    const isRuntime = basename(path) === QOR_HOME_RUNTIME_DIRECTORY;
    const body = isRuntime ? t('homePrivacy.runtimeReset') : t('homePrivacy.boundaryRepaired');
    log.warn('boot: %s: %s', path, body);
    // The acknowledgement hangs on acceptance. Given before it, a start without a desktop would
    // use up the notice unseen.
    if (await tell(context, title, body, isRuntime ? undefined : IN_REVIEW)) acknowledge(privacy.home, path);
  }
}

// Until then the next start tells it again.
function acknowledge(home: string, path: string): void {
  // A failed acknowledgement costs no more than a repeated notice, so it is logged and the
  // remaining repairs are still told. Without a backend the call is skipped.
  try {
    windowsHomeBackend()?.acknowledgeRepair(home, path);
  } catch (error) {
    log.warn('boot: repair notice remains pending: %s', errorMessageOf(error));
  }
}

export async function notifyHomeContentPending(trust: ConfigTrustBoot, context: NoticeContext): Promise<void> {
  if (!trust.pending) return;
  // The pending results come in more than one shape: some carry `unavailable`, others `state`. The
  // log names the first if it is there, else the second: `{ pending: true, unavailable: 'recovery'
  // }` logs "recovery".
  const unavailable = 'unavailable' in trust ? trust.unavailable : undefined;
  const cause = unavailable ?? ('state' in trust ? trust.state : '');
  log.warn('boot: Qor folder content is not trusted until it is reviewed: %s', cause);
  await tell(context, t('homePrivacy.contentPendingTitle'), pendingText(unavailable), { sticky: true, ...IN_REVIEW });
}

/**
 * The switch has no default, so a new member of `QorHomeRefusal` needs a case of its own here to
 * get a text.
 */
function pendingText(unavailable: QorHomeRefusal | undefined): string {
  switch (unavailable) {
    case 'recovery':
      return t('homePrivacy.configurationRecovery', {
        folder: displayPath(join(qorHome(), QOR_HOME_CONFIGURATION_DIRECTORY)),
      });
    // The reason comes from the privacy result published at the start. If there is no failure on
    // record, `trim` takes off the space left behind the first sentence.
    case 'permissions':
      // The reason ends with the command that mends it.
      return `${t('homePrivacy.contentRefused')} ${getQorHomePrivacyFailure()?.reason ?? ''}`.trim();
    case undefined:
      return t('homePrivacy.contentPending');
  }
}

/** Without it, a user would take the defaults for the loss of all that they had set. */
export const unreadableSettingsNotice = (path: string): SystemNotice => ({
  kind: 'system',
  title: t('homePrivacy.settingsUnreadableTitle'),
  body: t('homePrivacy.settingsUnreadable', { path: displayPath(path) }),
  bypassFocusGate: true,
  sticky: true,
});

/** Nothing where something else is the matter, which is told at its own place. */
export function secretsNotice(failure: unknown, secretsPath: string, keyFolder: string): SystemNotice | undefined {
  // An error that is not a `CodedError` has no code to go by and ends in the default, without a
  // notice.
  const code = failure instanceof CodedError ? failure.code : undefined;
  const notice = (body: string): SystemNotice => {
    return {
      kind: 'system',
      title: t('homePrivacy.secretsUnreadableTitle'),
      body,
      bypassFocusGate: true,
      sticky: true,
    };
  };
  // Damage points the user to the secrets file, while a failure to encrypt or decrypt points to
  // the folder of the key. The codes are matched as plain strings, so renaming one where it is
  // thrown would silently drop its notice.
  switch (code) {
    case 'secret-document-invalid':
      return notice(t('homePrivacy.secretsDamaged', { path: displayPath(secretsPath) }));
    case 'secret-encryption-unavailable':
    case 'secret-decryption-failed':
      return notice(t('homePrivacy.secretsLocked', { path: displayPath(keyFolder) }));
    default:
      return undefined;
  }
}

/*
 * Turns an error that stopped the start into a log entry and, where a window is possible, a
 * message for the user. A known error code selects a translated reason, a CodedError speaks with
 * its own message, and the rest gets a general text. The log is written first and in English; the
 * window follows in the user's language.
 */
import { normalizeLocale, translate, tryLoadLocaleMessages } from '../../i18n/runtime.ts';
import { CodedError } from '../../shared/coded-error.ts';
import { errorMessageOf } from '../../shared/error-message.ts';
import { serializeBootstrapFailure } from '../desktop-boot/bootstrap-failure.ts';
import { displayPath } from '../home/display-path.ts';
import { qorHome } from '../home/qor-home.ts';
import { createLogger } from '../logging/logger.ts';
import { settingsFilePath } from '../settings/settings-file.ts';
import { showProviderSettingsStartupError } from './provider-settings-error.ts';

// Who starts Qor from a menu sees no log: what keeps it from starting is said in a window, with what to do about it.
const log = createLogger('main');

const REASONS: Readonly<Record<string, 'alreadyRunning' | 'diskFull' | 'notWritable' | 'notAFolder'>> = {
  'host-already-running': 'alreadyRunning',
  ENOSPC: 'diskFull',
  EDQUOT: 'diskFull',
  EACCES: 'notWritable',
  EPERM: 'notWritable',
  EROFS: 'notWritable',
  EEXIST: 'notAFolder',
  ENOTDIR: 'notAFolder',
};

/** SQLite tells the same by numbers. */
const DATABASE_REASONS: Readonly<Record<number, string>> = { 8: 'EROFS', 13: 'ENOSPC', 14: 'EACCES' };

/** Nothing can show a window then. */
const NO_WINDOW = ['no-display', 'browser-not-found', 'browser-unsuitable', 'browser-gone', 'profile-in-use'];

export interface FailureWindow {
  readonly language: unknown;
  /** Answers once the user has read it. */
  readonly showError: (title: string, detail: string) => Promise<void>;
}

export async function tellStartFailure(error: unknown, { language, showError }: FailureWindow): Promise<void> {
  const { code, errcode, path } = error as { code?: string; errcode?: number; path?: string };
  // The database number goes first and is mapped to a system code: errcode 13 becomes ENOSPC and
  // then 'diskFull'. Without a number, key 0 finds nothing and the error's own code decides.
  const reason = REASONS[DATABASE_REASONS[errcode ?? 0] ?? code ?? ''];
  // A second start concerns the home as a whole, so a path on the error is ignored there;
  // otherwise that path is named if there is one.
  const names = { path: displayPath(reason === 'alreadyRunning' ? qorHome() : (path ?? qorHome())) };
  const isExpected = reason !== undefined || error instanceof CodedError;
  if (reason) log.fatal('%s (%s)', translate('en', `startFailure.${reason}`, names), code);
  else if (isExpected) log.fatal(errorMessageOf(error));
  else log.fatal(serializeBootstrapFailure(error), 'Qor could not start');
  // Comes after the logging, so a failure without a window still leaves its trace.
  if (NO_WINDOW.includes(code ?? '')) return;

  // Errors in the provider settings have a text of their own. True means that it was already
  // shown, and going on would open a second window.
  if (await showProviderSettingsStartupError(error, settingsFilePath, language, showError)) return;
  const locale = normalizeLocale(language);
  await tryLoadLocaleMessages(locale);
  const detail = reason
    ? translate(locale, `startFailure.${reason}`, names)
    : isExpected
      ? errorMessageOf(error)
      : translate(locale, 'startFailure.unknown', { reason: serializeBootstrapFailure(error).message });
  await showError(translate(locale, 'startFailure.title'), detail);
}

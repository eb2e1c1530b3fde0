/*
 * Handles the stored reviewer setting in two ways: a lenient reading that falls back to known
 * values, and a strict check that throws. `updatePermissionSettings` joins them under the settings
 * file lock. It reads the file leniently, lays the patch over the result, checks that strictly and
 * then writes the whole document. A refused patch therefore changes nothing on disk.
 */
import { isRecord } from '../../../shared/is-record.ts';
import {
  defaultSettingsPath,
  readSettingsDocument,
  settingsText,
  withSettingsFileLock,
  writeSettingsFile,
} from '../../settings/settings-file.ts';
import { storedDirectories } from './stored-directories.ts';

// Whether a model looks at the calls that nothing else decides, and what its failure means.

export const REVIEWER_MODES = ['llm', 'disabled'] as const;
export const REVIEWER_FALLBACKS = ['deny', 'rule'] as const;

export interface ReviewerSettings {
  mode: (typeof REVIEWER_MODES)[number];
  /** `rule`: what the rules made of the call stands when the model fails. */
  fallbackOnError: (typeof REVIEWER_FALLBACKS)[number];
}

export const DEFAULT_REVIEWER: Readonly<ReviewerSettings> = Object.freeze({ mode: 'llm', fallbackOnError: 'deny' });

const isMode = (value: unknown): value is ReviewerSettings['mode'] => REVIEWER_MODES.some((mode) => mode === value);
const isFallback = (value: unknown): value is ReviewerSettings['fallbackOnError'] =>
  REVIEWER_FALLBACKS.some((fallback) => fallback === value);

/** What cannot be understood switches the reviewer off, and the user is told. */
export const isInvalidReviewer = (stored: unknown): boolean =>
  stored !== undefined && (!isRecord(stored) || (stored.mode !== undefined && !isMode(stored.mode)));

/**
 * An absent setting gives 'llm' and 'deny', while an unknown mode gives 'disabled' and keeps a
 * valid fallback. An unknown fallback alone becomes 'deny' and does not switch the reviewer off.
 */
export function normalizeReviewerSettings(stored: unknown): ReviewerSettings {
  const { mode, fallbackOnError } = isRecord(stored) ? stored : {};
  const fallback = isFallback(fallbackOnError) ? fallbackOnError : DEFAULT_REVIEWER.fallbackOnError;
  if (isInvalidReviewer(stored)) return { mode: 'disabled', fallbackOnError: fallback };
  return { mode: isMode(mode) ? mode : DEFAULT_REVIEWER.mode, fallbackOnError: fallback };
}

/**
 * Expects both fields to be present, so a partial patch has to be completed with the stored values
 * first.
 */
export function validateReviewerSettings(value: Record<string, unknown>): ReviewerSettings {
  // What is left after the two known keys is by definition unsupported, and is named in the error.
  const { mode, fallbackOnError, ...others } = value;
  if (!isMode(mode)) {
    throw new Error(`permissions.reviewer.mode invalid: '${String(mode)}'. Allowed: ${REVIEWER_MODES.join('|')}`);
  }
  const unknown = Object.keys(others);
  if (unknown.length > 0) {
    throw new Error(
      `permissions.reviewer has unsupported keys: ${unknown.join(', ')}. The reviewer model is set with permissions.judge.model.`,
    );
  }
  if (!isFallback(fallbackOnError)) {
    throw new Error(
      `permissions.reviewer.fallbackOnError invalid: '${String(fallbackOnError)}'. Allowed: ${REVIEWER_FALLBACKS.join('|')}`,
    );
  }
  return { mode, fallbackOnError };
}

export interface PermissionSettingsPatch {
  readonly reviewer?: Partial<ReviewerSettings>;
  readonly additionalDirectories?: readonly string[];
}

export function updatePermissionSettings(
  patch: PermissionSettingsPatch,
  path: string = defaultSettingsPath(),
): Promise<void> {
  return withSettingsFileLock(path, async () => {
    const document = readSettingsDocument(path) ?? {};
    const permissions = isRecord(document.permissions) ? document.permissions : {};
    // Has to come before the normalizing below, which would turn the unknown mode into 'disabled'
    // and let it be written over the user's entry.
    if (isInvalidReviewer(permissions.reviewer) && patch.reviewer?.mode === undefined) {
      throw new Error('Choose llm or disabled before changing permission reviewer settings.');
    }
    // The patch wins field by field: `{ mode: 'llm' }` over a stored fallback of 'rule' keeps
    // 'rule'. A key that is present but undefined also wins, and the check then refuses it.
    const reviewer = validateReviewerSettings({
      ...normalizeReviewerSettings(permissions.reviewer),
      ...patch.reviewer,
    });
    // A given list replaces the stored one whole; it is not added to it.
    const additionalDirectories = patch.additionalDirectories ?? storedDirectories(document);
    await writeSettingsFile(
      path,
      settingsText({ ...document, permissions: { ...permissions, reviewer, additionalDirectories } }),
    );
  });
}

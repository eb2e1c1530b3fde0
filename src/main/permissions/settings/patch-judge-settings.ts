/*
 * Applies a partial change to `permissions.judge` in the settings file and hands back a way to
 * undo it. Reading, merging and writing happen under one file lock, so no other holder of the lock
 * can write in between. `merge` checks the combined result before the write, so a refused patch
 * leaves the file as it was. The undo takes the lock anew and first compares the file with what
 * was written.
 */
import { isRecord } from '../../../shared/is-record.ts';
import type { ModelPickerOptions } from '../../../shared/models/model-picker-options.ts';
import { type JudgeSettings, serializePermissionJudgeSettings } from '../../../shared/permission-judge-settings.ts';
import {
  defaultSettingsPath,
  readSettingsDocument,
  settingsText,
  withSettingsFileLock,
  writeSettingsFile,
} from '../../settings/settings-file.ts';
import { normalizeJudgeSettings } from './judge-settings.ts';
import { JudgeSettingsError } from './judge-stage.ts';

const CHAIN_FIELDS = ['chain', 'provider', 'external'];
const FIELDS = ['model', 'mode', 'categories', 'timeoutMs', 'chainDeadlineMs', 'breaker', ...CHAIN_FIELDS];

type Fields = Record<string, unknown>;

export interface JudgeSettingsChange {
  readonly settings: JudgeSettings;
  /** For a reviewer that can't be built from them. Refused when somebody else changed them meanwhile. */
  readonly rollback: () => Promise<void>;
}

export function patchJudgeSettings(
  patch: unknown,
  models: ModelPickerOptions,
  path: string = defaultSettingsPath(),
): Promise<JudgeSettingsChange> {
  return withSettingsFileLock(path, async () => {
    if (!isRecord(patch)) throw new JudgeSettingsError('permissions.judge patch must be an object');
    if (Object.keys(patch).some((field) => !FIELDS.includes(field))) {
      throw new JudgeSettingsError('permissions.judge patch contains unknown fields');
    }
    const document = readSettingsDocument(path) ?? {};
    const permissions = isRecord(document.permissions) ? document.permissions : {};
    const { settings, judge } = merge(permissions.judge, patch, models);
    await writeSettingsFile(path, settingsText({ ...document, permissions: { ...permissions, judge } }));
    const hadPermissions = document.permissions !== undefined;
    return {
      settings,
      // The written value is kept as JSON text, to be compared later, and the earlier raw value is
      // kept for putting back.
      rollback: () => rollBack(path, JSON.stringify(judge), hadPermissions, permissions.judge),
    };
  });
}

function merge(stored: unknown, patch: Fields, models: ModelPickerOptions): { settings: JudgeSettings; judge: Fields } {
  const before = normalizeJudgeSettings(stored, models);
  const changesChain = CHAIN_FIELDS.some((field) => field in patch);
  const { chain, ...base } = serializePermissionJudgeSettings(before.settings);
  // The older fields name a chain of their own, which takes the place of the stored one.
  const isLegacy = 'provider' in patch || 'external' in patch;
  // The patch comes last and wins. A stored chain has to be left out beside the older fields,
  // because `normalizeJudgeSettings` refuses both together.
  const merged = { ...base, ...(!isLegacy && { chain }), ...patch };
  for (const field of ['categories', 'breaker'] as const) {
    // Merged one level deep: `{ categories: { shell: false } }` leaves the other categories alone.
    // A value that is no object stays as patched, and the check below refuses it.
    if (isRecord(patch[field])) merged[field] = { ...base[field], ...patch[field] } as never;
  }
  const after = normalizeJudgeSettings(merged, models);
  // The stored part was normalized beforehand, so old damage does not block a patch to another
  // field.
  if (after.issues.length > 0) throw new JudgeSettingsError(after.issues.join('; '));

  const judge: Fields = { ...serializePermissionJudgeSettings(after.settings) };
  const raw = isRecord(stored) ? stored : {};
  // What could not be used stays as it is until the user changes that very thing.
  if (before.modelRejected && !('model' in patch)) judge.model = raw.model;
  if (before.chainRejected && !changesChain) {
    delete judge.chain;
    for (const field of CHAIN_FIELDS.filter((name) => raw[name] !== undefined)) judge[field] = raw[field];
  }
  return { settings: after.settings, judge };
}

function rollBack(path: string, written: string, hadPermissions: boolean, previous: unknown): Promise<void> {
  return withSettingsFileLock(path, async () => {
    const document = readSettingsDocument(path) ?? {};
    const { judge, ...others } = isRecord(document.permissions) ? document.permissions : {};
    // The comparison is of text, so even a changed order of keys counts as a change.
    if (judge === undefined || JSON.stringify(judge) !== written) {
      throw new Error('Judge settings changed before rollback');
    }
    const { permissions: _changed, ...rest } = document;
    // With no earlier value the key is dropped again, not stored as empty.
    const permissions = previous === undefined ? others : { ...others, judge: previous };
    // The `permissions` object goes too if the patch created it and nothing else has been added
    // since.
    const isOurs = !hadPermissions && Object.keys(permissions).length === 0;
    await writeSettingsFile(path, settingsText(isOurs ? rest : { ...document, permissions }));
  });
}

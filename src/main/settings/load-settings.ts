/*
 * Turns the settings file into complete settings and tells the caller whether the file should be
 * written again. An absent or untouched document gives fresh defaults in the system's language;
 * any other one is migrated, normalized section by section and assembled. One MigrationRun travels
 * through these steps and gathers both the applied identifiers and the reasons to write back. An
 * unreadable file yields defaults together with the failure, while a wrong provider setting is
 * thrown to the caller.
 */
import { normalizeLocale } from '../../i18n/locale.ts';
import { type AppSettings, DEFAULT_SETTINGS } from '../../shared/app-settings.ts';
import { isRecord } from '../../shared/is-record.ts';
import { LlmProviderSettingsError } from '../../shared/models/llm-settings.ts';
import { createLogger } from '../logging/logger.ts';
import {
  FIXED_MIGRATIONS,
  keepRetiredProvider,
  migrateFeaturesOnce,
  migrateLlmOnce,
  migratePresetDefaultModels,
  migrateStoredDocument,
  MigrationRun,
} from './migrations.ts';
import { type NormalizeContext, SECTION_NORMALIZERS, type SectionName } from './normalize-sections.ts';
import { presetSecretsToDelete } from './preset-secret-record.ts';
import { readSettingsDocument, type SettingsDocument } from './settings-file.ts';

const log = createLogger('settings');

export interface LoadOptions {
  readonly appVersion?: string;
  readonly systemLocale: string;
}

export interface LoadedSettings {
  readonly settings: AppSettings;
  /** The file holds an older form of what was loaded. */
  readonly writeBack: boolean;
  /** The file could not be used and the defaults stand in for it. It must not be overwritten with them. */
  readonly failure?: unknown;
  /** Keys of removed provider presets that a crash left behind. */
  readonly secretsToDelete: readonly string[];
}

const freshSettings = (language = DEFAULT_SETTINGS.appearance.language): AppSettings => {
  // The clone is needed because the next lines assign to it; without it the shared defaults would
  // change for the whole process.
  const settings = structuredClone(DEFAULT_SETTINGS) as AppSettings;
  settings.appearance.language = language;
  settings.appliedMigrations = [...FIXED_MIGRATIONS];
  return settings;
};

/** A wrong provider setting is thrown: with a provider that nobody chose, the conversation would go to a stranger. */
export function loadSettings(path: string, { appVersion, systemLocale }: LoadOptions): LoadedSettings {
  try {
    const document = readSettingsDocument(path);
    if (!document || isUntouched(document)) {
      return { settings: freshSettings(normalizeLocale(systemLocale)), writeBack: false, secretsToDelete: [] };
    }
    return readDocument(document, { appVersion, log });
  } catch (error) {
    if (error instanceof LlmProviderSettingsError) throw error;
    log.error({ err: error }, 'the settings could not be loaded; the defaults hold until the file is repaired');
    // Here writeBack stays false, so that the defaults do not replace a file that may still be
    // repaired.
    return { settings: freshSettings(), writeBack: false, failure: error, secretsToDelete: [] };
  }
}

// A new home is given an empty file, at most with this one permission, before the settings are first loaded.
function isUntouched({ permissions, ...others }: SettingsDocument): boolean {
  // An absent permissions section gives an empty list, for which every() is true, so an empty
  // document counts as untouched.
  const flags = isRecord(permissions) ? Object.keys(permissions) : [];
  return Object.keys(others).length === 0 && flags.every((key) => key === 'blockReadsOutsideWorkingDirectories');
}

function readDocument(stored: SettingsDocument, context: NormalizeContext): LoadedSettings {
  const run = new MigrationRun(stored.appliedMigrations);
  const document = migrateStoredDocument(stored, run);
  // The marketplace is read before the other sections because the llm normalizer checks its input
  // against the installed presets.
  const marketplace = SECTION_NORMALIZERS.marketplace(document.marketplace, context);
  const presets = marketplace.installedProviderPresets;
  const known = { ...context, installedPresets: presets };
  const section = <S extends SectionName>(name: S) => SECTION_NORMALIZERS[name](document[name], known);

  const storedLlm = isRecord(document.llm) ? document.llm : {};
  let llm = migrateLlmOnce(section('llm'), run);
  // The stored section is passed along because normalizing may already have replaced the retired
  // provider: a stored copilot comes out as openai.
  llm = keepRetiredProvider(llm, storedLlm, run);
  run.noteIf(Boolean(storedLlm.compactionModel) && llm.compactionModelSelection !== undefined);

  const appearance = section('appearance');
  // A section that is absent is no reason to write; one that normalizing altered is.
  run.noteIf(document.appearance !== undefined && !isSameText(document.appearance, appearance));
  noteReplacedLanguage(document.appearance, appearance.language);
  const features = migrateFeaturesOnce(section('features'), run);

  // The preset migration gets the bare array and pushes to it without setting hasChanged, so
  // growth of the list is what reveals that it did something. It must be measured before the call.
  const applied = run.applied.length;
  // The choices as stored are compared with the preset defaults, since the normalized ones may
  // already differ from what the file says.
  llm = migratePresetDefaultModels(llm, presets, run.applied, storedPresetModels(storedLlm));
  run.noteIf(run.applied.length > applied);

  const settings: AppSettings = {
    llm,
    chat: section('chat'),
    a2aRemote: section('a2aRemote'),
    webSearch: section('webSearch'),
    marketplace,
    routine: section('routine'),
    homeDocs: section('homeDocs'),
    permissions: section('permissions'),
    privacy: section('privacy'),
    updates: section('updates'),
    telemetry: section('telemetry'),
    audit: section('audit'),
    upstreamProxy: section('upstreamProxy'),
    diagnostics: section('diagnostics'),
    appearance,
    webView: section('webView'),
    documents: section('documents'),
    workBoard: section('workBoard'),
    system: section('system'),
    shortcuts: section('shortcuts'),
    plugins: section('plugins'),
    pluginConfigs: section('pluginConfigs'),
    alerts: section('alerts'),
    retiredPluginConfigs: section('retiredPluginConfigs'),
    features,
    appliedMigrations: run.applied,
  };
  return { settings, writeBack: run.hasChanged, secretsToDelete: presetSecretsToDelete(document) };
}

/**
 * Compares the form that would be saved: properties that are undefined do not count, but the order
 * of keys does.
 */
const isSameText = (a: unknown, b: unknown) => JSON.stringify(a) === JSON.stringify(b);

function noteReplacedLanguage(appearance: unknown, language: string): void {
  const saved = isRecord(appearance) ? appearance.language : undefined;
  // A missing language, or one that is not a string, is replaced without a warning.
  if (typeof saved === 'string' && saved !== language) {
    log.warn('replaced an unsupported saved locale with %s', language);
  }
}

/**
 * Gives undefined when a level is not a record; the preset migration then falls back to the
 * normalized choices.
 */
function storedPresetModels({ vendors }: Record<string, unknown>): unknown {
  const custom = isRecord(vendors) ? vendors['openai-compatible'] : undefined;
  return isRecord(custom) ? custom.presetModels : undefined;
}

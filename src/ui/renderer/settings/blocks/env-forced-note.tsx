/*
 * Finds out which settings the environment decides and shows a note beside such a setting. The
 * hook asks the API after mounting and returns an empty list until the answer comes, or for good
 * if the request fails. Its result is meant to be passed to the note as forcedPaths.
 */
import { useEffect, useState } from 'react';
import { envVarForSettingsPath } from '../../../../shared/env-backed-settings.ts';
import { useI18n } from '../../i18n-provider.tsx';
import { type QorApi, requireQorApi } from '../../qor-api.ts';

/** The settings that a variable of the environment decides. They do not change while the application runs. */
export function useEnvForcedSettings(given?: Pick<QorApi, 'envForcedSettings'>): readonly string[] {
  // Keeps the API of the first render, so a caller may pass a fresh object each time without
  // starting the request again.
  const [api] = useState(() => given ?? requireQorApi());
  const [paths, setPaths] = useState<readonly string[]>([]);
  useEffect(() => {
    // Cleared on cleanup, so that a late answer does not set state.
    let wanted = true;
    api.envForcedSettings().then(
      (forced) => wanted && setPaths(forced),
      (error: unknown) => console.warn('[qor] the settings of the environment are not known:', error),
    );
    return () => void (wanted = false);
  }, [api]);
  return paths;
}

interface EnvForcedNoteProps {
  settingsPath: string;
  forcedPaths: readonly string[];
  messageKey: string;
}

export function EnvForcedNote({ settingsPath, forcedPaths, messageKey }: EnvForcedNoteProps) {
  const { t } = useI18n();
  // Both must hold: the path is forced and a variable name is known for it. Otherwise nothing is
  // rendered.
  const envVar = forcedPaths.includes(settingsPath) && envVarForSettingsPath(settingsPath);
  return envVar ? <p className="text-meta text-muted-foreground">{t(messageKey, { envVar })}</p> : null;
}

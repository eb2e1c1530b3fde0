import { useEffect, useEffectEvent } from 'react';
import type { AppSettings } from '../../../shared/app-settings.ts';
import type { QorApi } from '../qor-api.ts';

// Hands on every snapshot of the settings: the first that is read, unless a newer one was pushed meanwhile, then each push.
export function useSettingsListener(
  api: Pick<QorApi, 'getSettings' | 'onSettingsUpdated'> | undefined,
  callback: (settings: AppSettings) => void,
): void {
  const handOn = useEffectEvent(callback);
  useEffect(() => {
    if (!api) return undefined;
    let wanted = true;
    const stop = api.onSettingsUpdated?.((settings) => {
      wanted = false;
      handOn(settings);
    });
    api.getSettings().then(
      (settings) => {
        if (wanted) handOn(settings);
      },
      (error: unknown) => console.warn('[qor] settings could not be read:', error), // the next push brings them
    );
    return () => {
      wanted = false;
      stop?.();
    };
  }, [api]);
}

/*
 * Lets a developer override the token threshold of the compaction preflight and read which one is
 * in force. The override lives in the budget module; the handlers here check the value, pass it on
 * and report. In a packaged application both channels answer with one fixed refusal.
 */
import { getIsPackaged } from '../../../boot/dev-flags.ts';
import { CHANNELS } from '../../../contract/channels.ts';
import type { IpcFailure } from '../../../contract/ipc-result.ts';
import { resolveContextWindowForRoute } from '../../../shared/models/route-facts.ts';
import { createLogger } from '../../logging/logger.ts';
import {
  environmentPreflightOverride,
  preflightThresholdInForce,
  runtimePreflightOverride,
  setDevPreflightOverride,
} from '../../models/budget/dev-preflight-override.ts';
import type { SettingsService } from '../../settings/settings-service.ts';
import type { Ipc } from '../handle.ts';

const log = createLogger('development');

const PRODUCTION_DISABLED: IpcFailure = Object.freeze({ ok: false, error: 'production-disabled' });

interface DevelopmentNeeds extends Pick<Ipc, 'handle'> {
  readonly settingsService: Pick<SettingsService, 'get'>;
}

export function registerDevIpc({ handle, settingsService }: DevelopmentNeeds): void {
  const { setPreflightOverride, getPreflightStatus } = CHANNELS.dev;
  const isProduction = getIsPackaged();
  // The refusal is handed to `handle` and also checked inside each handler, so it does not depend
  // on the registration alone.
  const admission = isProduction ? { refusal: PRODUCTION_DISABLED } : {};

  handle(setPreflightOverride, admission, (_sender, value) => {
    if (isProduction) return PRODUCTION_DISABLED;
    // Null is kept apart because `Number(null)` is 0, which the next check would refuse. A numeric
    // string passes: "900" becomes 900.
    const tokens = value === null ? null : Number(value);
    if (tokens !== null && !(Number.isFinite(tokens) && tokens > 0)) return { ok: false, error: 'invalid-value' };
    setDevPreflightOverride(tokens);
    log.info(`dev preflight override set to: ${tokens === null ? '(cleared)' : `${tokens} tokens`}`);
    // Read back from the module instead of echoed, so the answer shows what was really stored.
    return { ok: true, value: runtimePreflightOverride() };
  });

  handle(getPreflightStatus, admission, () => {
    if (isProduction) return PRODUCTION_DISABLED;
    const llm = settingsService.get('llm');
    const { installedProviderPresets } = settingsService.get('marketplace');
    // Worked out at each request, so the status follows a change of model or settings without a
    // new registration.
    const { model, contextWindow, inputLimit } = resolveContextWindowForRoute(llm, installedProviderPresets);
    return {
      ok: true,
      runtimeOverride: runtimePreflightOverride(),
      envOverride: environmentPreflightOverride(),
      effective: preflightThresholdInForce(contextWindow, inputLimit),
      provider: llm.provider,
      model,
    };
  });
}

import type { AppSettings } from '../../../shared/app-settings.ts';
import { CodedError } from '../../../shared/coded-error.ts';
import type { QorApi } from '../qor-api.ts';

// A refused change is answered, not thrown: every writer goes through here, so that a refusal never looks like success.
export async function patchSettings(
  api: Pick<QorApi, 'updateSettings'>,
  patch: Parameters<QorApi['updateSettings']>[0],
): Promise<AppSettings> {
  const answer = await api.updateSettings(patch);
  if ('ok' in answer && !answer.ok) throw new CodedError(answer.error, answer.message ?? answer.error);
  return answer as AppSettings;
}

/*
 * Hands the redaction policy a function instead of a value, so the privacy setting is read when
 * asked, not at boot.
 */
import { initPiiRedactionPolicy } from '../../../shared/dlp/personal-data.ts';
import type { CompositionModule } from '../module.ts';
import { need } from '../service-map.ts';

export const privacySwitch: CompositionModule = {
  name: 'privacy-switch',
  boot(context) {
    const { settingsService } = need(context, 'settingsService');
    initPiiRedactionPolicy(() => settingsService.get('privacy').piiRedactEnabled);
  },
};

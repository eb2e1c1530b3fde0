import { modelBoundCredentialKind } from '../../shared/dlp/model-bound-secrets.ts';
import { maskSensitiveData } from '../../shared/dlp/personal-data.ts';

/** Text that neither a note nor the model that reviews it may hold. */
export const isSensitiveText = (text: string): boolean =>
  maskSensitiveData(text).detections.length > 0 || modelBoundCredentialKind(text) !== null;

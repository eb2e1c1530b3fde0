/*
 * Makes a copy of an audit projection in which the free text is masked, cut to a length and
 * trimmed. Lists, verdicts and single texts all go through `masked`, each with its own limit.
 */
import { isPiiRedactionEnabled, maskSensitiveData } from '../../../../shared/dlp/personal-data.ts';
import type { RiskVerdict } from '../../../../shared/risk-verdict.ts';
import { redactHomePathsInText } from '../../../permissions/dlp/home-paths.ts';
import type { RationaleUiAuditProjection } from '../contracts/records.ts';

/** The model may quote a secret in its reasons, and rows are never rewritten. */
export function maskedProjection(projection: RationaleUiAuditProjection): RationaleUiAuditProjection {
  const { initialVerdict, reevaluatedVerdict, effectiveVerdict, suggestion } = projection;
  // The spread comes first so that the masked members replace the raw ones. A text member not
  // named below is copied as it came, so a new one has to be added here.
  return {
    ...projection,
    canonicalTargets: projection.canonicalTargets.map((text) => masked(text, 1024)),
    requestedEffects: projection.requestedEffects.map((text) => masked(text, 160)),
    affectedResources: projection.affectedResources.map((text) => masked(text, 160)),
    requiredAuthority: masked(projection.requiredAuthority, 160),
    initialVerdict: maskedVerdict(initialVerdict),
    reevaluatedVerdict: maskedVerdict(reevaluatedVerdict),
    effectiveVerdict: maskedVerdict(effectiveVerdict),
    scopeReasons: projection.scopeReasons.map((text) => masked(text, 160)),
    suggestion: suggestion === null ? null : masked(suggestion, 500),
  };
}

/**
 * The limit counts the text after masking: a reason that masking lengthens from 990 to 1010
 * characters loses its last 10.
 */
const maskedVerdict = (verdict: RiskVerdict): RiskVerdict => ({ ...verdict, reason: masked(verdict.reason, 1000) });

/** Masked first: a cut secret would no longer be recognised as one. */
const masked = (text: string, maxChars: number): string =>
  redactHomePathsInText(maskSensitiveData(text, { pii: isPiiRedactionEnabled() }).masked)
    .slice(0, maxChars)
    .trim();

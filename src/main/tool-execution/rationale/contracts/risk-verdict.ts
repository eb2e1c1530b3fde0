import { hasExactKeys, isRecord } from '../../../../shared/is-record.ts';
import { isRiskLevel, type RiskVerdict } from '../../../../shared/risk-verdict.ts';
import { assertCanonicalJson } from './canonical-record.ts';
import { normalizedText } from './fields.ts';

const MAX_REASON = 1000;

/**
 * A verdict with any other member is refused: one that only a person may lift must not be argued away by a model.
 */
export function normalizeRiskVerdict(value: unknown, label: string): RiskVerdict {
  assertCanonicalJson(value, label);
  if (!isRecord(value)) throw new TypeError(`${label} must be a RiskVerdict object`);
  const { level, reason: said } = value;
  if (!hasExactKeys(value, ['level', 'reason']) || !isRiskLevel(level) || typeof said !== 'string') {
    throw new TypeError(`${label} has an invalid RiskVerdict value`);
  }
  const reason = normalizedText(said).trim();
  if (reason === '' || reason.length > MAX_REASON) {
    throw new TypeError(`${label}.reason exceeds its bounded text contract`);
  }
  return Object.freeze({ level, reason });
}

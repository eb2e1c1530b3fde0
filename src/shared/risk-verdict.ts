// How risky a call is, in the words that rules, reviewers, judges and people share.
export const RISK_LEVELS = ['low', 'medium', 'high'] as const;
export type RiskLevel = (typeof RISK_LEVELS)[number];

export interface RiskVerdict {
  readonly level: RiskLevel;
  readonly reason: string;
  /** Only a person may allow the call, whatever its level. */
  readonly requiresExplicitApproval?: boolean;
}

export const isRiskLevel = (value: unknown): value is RiskLevel => RISK_LEVELS.some((level) => level === value);

/** Of two equal ones the first. */
export const moreSevereRiskVerdict = (a: RiskVerdict, b: RiskVerdict): RiskVerdict =>
  RISK_LEVELS.indexOf(b.level) > RISK_LEVELS.indexOf(a.level) ? b : a;

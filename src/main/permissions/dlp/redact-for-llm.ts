import { PII_PATTERNS, replacePersonalData } from '../../../shared/dlp/personal-data.ts';

export interface RedactedText {
  redacted: string;
  /** How much of each kind was taken out. */
  counts: Record<string, number>;
  totalCount: number;
}

interface DlpAudit {
  logger: { log(row: object): void };
  session: string | (() => string);
}

let audit: DlpAudit | undefined;

/** From now on each text that personal data was taken out of leaves a row, which holds numbers alone. */
export function initDlpAudit(logger: DlpAudit['logger'], session: DlpAudit['session'] = 'unknown'): void {
  audit = { logger, session };
}

/** What a model is told when the user keeps personal data to themselves: that something stood there, and of which kind. */
export function redactForLLM(text: string, turnId = `turn-${Date.now()}`): RedactedText {
  const counts: Record<string, number> = {};
  let redacted = text;
  for (const row of PII_PATTERNS) {
    redacted = replacePersonalData(redacted, row, () => {
      counts[row.kind] = (counts[row.kind] ?? 0) + 1;
      return row.redactToken;
    });
  }
  const totalCount = Object.values(counts).reduce((sum, count) => sum + count, 0);
  if (totalCount > 0 && audit) {
    const { logger, session } = audit;
    logger.log({
      timestamp: new Date().toISOString(),
      sessionId: typeof session === 'function' ? session() : session,
      type: 'dlp',
      dlp: { byKind: counts, totalRedactions: totalCount, turnId },
    });
  }
  return { redacted, counts, totalCount };
}

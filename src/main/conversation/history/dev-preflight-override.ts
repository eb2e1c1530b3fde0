/*
 * Reads a token threshold for compaction from a development variable and warns when a new one
 * takes effect.
 */
import { readDevelopmentEnvVar } from '../../../boot/dev-flags.ts';

const VARIABLE = 'QOR_DEV_PREFLIGHT_OVERRIDE';
let lastSeen: number | undefined;

/** Lets a developer see a compaction without writing a long conversation first. */
export function devPreflightOverride(): number | undefined {
  if (process.env.NODE_ENV === 'production') return undefined;
  // Leading digits are enough: "5000x" gives 5000, while an unset variable gives NaN and so
  // undefined.
  const parsed = Number.parseInt(readDevelopmentEnvVar(VARIABLE) ?? '', 10);
  const tokens = Number.isFinite(parsed) && parsed > 0 ? parsed : undefined;
  if (tokens !== lastSeen && tokens !== undefined) {
    console.warn(`${VARIABLE}: compaction starts at ${tokens} tokens. Production builds ignore this.`);
  }
  // Unset is remembered too, so 5000, 5000, unset, 5000 warns twice.
  lastSeen = tokens;
  return tokens;
}

import { readDevelopmentEnvVar } from '../../../boot/dev-flags.ts';
import { getPreflightThreshold } from '../../../shared/models/context-window.ts';

// Lets a developer see a compaction without writing a long conversation first.
const VARIABLE = 'QOR_DEV_PREFLIGHT_OVERRIDE';

let chosen: number | null = null;
let lastSeen: number | undefined;

/** Lasts until it is cleared or the process ends. */
export function setDevPreflightOverride(tokens: number | null): void {
  chosen = tokens;
}

export const runtimePreflightOverride = (): number | null => chosen;

/** As it stands in the environment, usable or not. */
export function environmentPreflightOverride(): number | null {
  const parsed = Number.parseInt(readDevelopmentEnvVar(VARIABLE) ?? '', 10);
  return Number.isNaN(parsed) ? null : parsed;
}

export function devPreflightOverride(): number | undefined {
  if (process.env.NODE_ENV === 'production') return undefined;
  if (chosen !== null) return chosen;
  const set = environmentPreflightOverride();
  const tokens = set !== null && set > 0 ? set : undefined;
  if (tokens !== lastSeen && tokens !== undefined) {
    console.warn(`${VARIABLE}: compaction starts at ${tokens} tokens. Production builds ignore this.`);
  }
  lastSeen = tokens;
  return tokens;
}

/** A conversation with this many tokens is compacted before its next request. */
export const preflightThresholdInForce = (contextWindow: number, inputLimit?: number): number =>
  devPreflightOverride() ?? getPreflightThreshold(contextWindow, inputLimit);

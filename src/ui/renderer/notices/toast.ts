import type { NoticeSeverity, NotificationRef } from './notice.ts';

export interface ToastAction {
  label: string;
  run: () => void;
}

export interface ToastInput {
  severity: NoticeSeverity;
  message: string;
  ttlMs?: number;
  sticky?: boolean;
  kind?: string;
  /** The user may say that notices of this kind need not come again. */
  suppressible?: boolean;
  notification?: NotificationRef;
  action?: ToastAction;
}

export interface Toast extends ToastInput {
  id: string;
  ttlMs: number;
  expiresAt: number;
}

const QUICKLY_READ = 48;
const MAX_READING_MS = 45_000;
const readingMs = (characters: number) => Math.min(MAX_READING_MS, 4000 + 280 * characters);

/** A long message stays long enough to be read, an error until it was seen. */
export function normalizeToast(id: string, input: ToastInput, defaultTtlMs: number): Toast {
  const { severity, message, kind, suppressible, sticky, ttlMs: asked = defaultTtlMs, ...rest } = input;
  if (suppressible && (!kind || severity === 'error')) {
    throw new Error(`[notices] a suppressible notice needs a kind and cannot be an error: ${message}`);
  }
  const characters = Array.from(message).length;
  const ttlMs = characters > QUICKLY_READ ? Math.max(asked, readingMs(characters)) : asked;
  return {
    ...rest,
    id,
    severity,
    message,
    ttlMs,
    expiresAt: Date.now() + ttlMs,
    ...(kind && { kind }),
    ...(suppressible && { suppressible }),
    ...((sticky || severity === 'error') && { sticky: true }),
  };
}

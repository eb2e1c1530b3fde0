/*
 * Keeps the toast of the settings until its time is up or it is dismissed.
 */
import { useCallback, useEffect, useRef, useState } from 'react';
import { normalizeToast, type Toast, type ToastInput } from '../notices/toast.ts';

const SHOWN_MS = 2500;

/** One notice over the settings at a time: the last one. */
export function useSettingsToast() {
  const [toast, setToast] = useState<Toast | null>(null);
  const count = useRef(0);
  const notify = useCallback((input: ToastInput) => {
    count.current += 1;
    // A toast with an action asks for 7500 ms instead of 2500.
    setToast(normalizeToast(`settings:${count.current}`, input, input.action ? 3 * SHOWN_MS : SHOWN_MS));
  }, []);
  useEffect(() => {
    if (!toast || toast.sticky) return undefined;
    const timer = setTimeout(() => setToast(null), toast.ttlMs);
    // A newer toast stops the timer of the one before, which would otherwise hide it early.
    return () => clearTimeout(timer);
  }, [toast]);
  const dismiss = useCallback(() => setToast(null), []);
  return { toast, notify, dismiss };
}

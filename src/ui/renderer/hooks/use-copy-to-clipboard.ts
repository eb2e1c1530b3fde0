/*
 * Copies text to the clipboard and reports success through a flag that falls back after a delay,
 * or at once on reset or a failed write.
 */
import { useCallback, useEffect, useRef, useState } from 'react';

export function useCopyToClipboard(resetDelay = 1500) {
  const [copied, setCopied] = useState(false);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);

  const reset = useCallback(() => {
    clearTimeout(timer.current);
    setCopied(false);
  }, []);

  const copy = useCallback(
    async (text: string) => {
      if (!text || !navigator.clipboard?.writeText) return;
      try {
        await navigator.clipboard.writeText(text);
      } catch {
        reset();
        return;
      }
      // A second copy within the delay starts it afresh; otherwise the first timer would end it
      // early.
      clearTimeout(timer.current);
      setCopied(true);
      timer.current = setTimeout(() => setCopied(false), resetDelay);
    },
    [reset, resetDelay],
  );

  useEffect(() => () => clearTimeout(timer.current), []);
  return { copied, copy, reset };
}

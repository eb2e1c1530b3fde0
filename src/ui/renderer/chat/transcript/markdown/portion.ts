import { useEffect, useState } from 'react';

const PORTION_CHARS = 8_000;

// A long text that is opened whole would hold up the page. It is drawn over several frames, from its beginning.
export function useTextInPortions(text: string, streaming: boolean): { text: string; isWhole: boolean } {
  const [shown, setShown] = useState(streaming ? Infinity : PORTION_CHARS);
  const isWhole = shown >= text.length;
  useEffect(() => {
    if (isWhole) return undefined;
    const frame = requestAnimationFrame(() => setShown(shown + PORTION_CHARS));
    return () => cancelAnimationFrame(frame);
  }, [isWhole, shown]);
  return { text: isWhole ? text : text.slice(0, shown), isWhole };
}

import { trimOversizedToolResult } from '../conversation/history/token-estimate.ts';

/** A longer answer reaches the model only as its head and its tail. */
export const fitsIntoAnswer = (text: string): boolean => trimOversizedToolResult(text).truncated === undefined;

/** The largest number up to the given one that fits, where every smaller one fits, too. */
export function largestThat(maximum: number, fits: (value: number) => boolean): number {
  let low = 0;
  let high = maximum;
  while (low < high) {
    const middle = Math.ceil((low + high) / 2);
    if (fits(middle)) low = middle;
    else high = middle - 1;
  }
  return low;
}

/**
 * Lines break between words, Korean ones too. Finding the breaks of one long paragraph that way takes the browser seconds
 * for each key, so a long text breaks wherever a line is full.
 */
export const wordBreaksOf = (text: string): string | false => text.length > 5_000 && 'text-wrap [word-break:normal]';

/*
 * Draws a warning in the longest form that fits its columns: sign, sentence and action, sign and
 * action, or the bare sign. Widths are counted in terminal columns, not characters, and the
 * tooltip carries the whole text in each form.
 */
import type { ReactNode } from 'react';
import { cn } from '../kit/class-names.ts';
import { textColumns } from './text-columns.ts';

const SIGN = '⚠';

export interface WarningLineProps {
  /** How many characters fit. */
  columns: number;
  names: readonly string[];
  command: string;
  /** The newest warning: it leads to the changes. */
  actionable: boolean;
  sentence: string;
  viewLabel: string;
  onView: () => void;
}

export type WarningForm = 'full' | 'compact' | 'glyph';

function warningForm({ columns, sentence, viewLabel, actionable }: WarningLineProps): WarningForm {
  // The extra 1 is the space before the bracket: 'see' makes ' [see]', 6 columns. A sentence of 8
  // columns then needs 12 + 6 = 18 for the full form.
  const action = actionable ? 1 + textColumns(`[${viewLabel}]`) : 0;
  if (columns >= textColumns(`# ${SIGN} ${sentence}`) + action) return 'full';
  return columns >= textColumns(SIGN) + action ? 'compact' : 'glyph';
}

/** A word beside a command that ran what an agent had written, in the terminal's own columns. */
export function WarningLine(props: WarningLineProps) {
  const { names, command, actionable, sentence, viewLabel, onView } = props;
  const form = warningForm(props);
  const sign = <span className={cn(actionable && 'text-warning')}>{SIGN}</span>;
  // A name is passed only for the bare sign, which has no words of its own to be read out.
  const action = (content: ReactNode, name?: string) => (
    <button type="button" aria-label={name} onClick={onView} className="focus-inside hover:underline">
      {content}
    </button>
  );
  return (
    <span
      data-testid="terminal-file-warning"
      data-active={actionable}
      data-form={form}
      title={[sentence, `$ ${command}`, ...names].join('\n')}
      className="whitespace-pre text-muted-foreground"
    >
      {form === 'full' && '# '}
      {form === 'glyph' && actionable ? action(sign, viewLabel) : sign}
      {form === 'full' && ` ${sentence}`}
      {form !== 'glyph' && actionable && <> {action(`[${viewLabel}]`)}</>}
    </span>
  );
}

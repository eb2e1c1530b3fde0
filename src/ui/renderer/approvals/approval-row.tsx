import { cn } from '../kit/class-names.ts';
import type { ApprovalRowData } from './approval-rows.ts';

/** What stands in a value beyond this can be read in the file or the call itself. A command is always shown whole. */
const MOST_CHARACTERS = 20_000;

export function ApprovalRow({ label, value, monospace, testId }: ApprovalRowData) {
  const isWhole = testId === 'tool-approval-input' || value.length <= MOST_CHARACTERS;
  const text = isWhole ? value : `${value.slice(0, MOST_CHARACTERS)}…`;
  return (
    <div className="grid grid-cols-[6rem_minmax(0,1fr)] items-baseline gap-x-2 text-ui @max-[38rem]:grid-cols-1">
      <dt className="text-muted-foreground">{label}</dt>
      <dd
        data-testid={testId}
        className={cn(
          'wrap-anywhere whitespace-pre-wrap',
          monospace && 'max-h-64 overflow-y-auto rounded-code bg-code-bg px-2 py-1 font-mono text-meta',
        )}
      >
        {text}
      </dd>
    </div>
  );
}

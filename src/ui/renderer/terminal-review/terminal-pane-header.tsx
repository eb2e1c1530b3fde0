import type { ReactNode } from 'react';

export interface TerminalPaneHeaderProps {
  blockActions?: ReactNode;
  /** What may be odd about the folder that the terminal is in. */
  cwdNote?: string;
  /** Set where there is room for the folder. */
  inline?: { cwd: string | null };
  /** Where the shell runs and what it can reach. */
  access: { chip: string; about: readonly string[] };
}

export function TerminalPaneHeader({ blockActions, cwdNote, inline, access }: TerminalPaneHeaderProps) {
  const { chip, about } = access;
  const tooltip = [...about, cwdNote].filter(Boolean).join('\n');
  return (
    <div data-testid="terminal-pane-header" className="flex min-w-0 items-center gap-2 text-meta">
      <span
        // The tooltip says what this terminal can do to the computer: it must be there for the keyboard too.
        // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex
        tabIndex={0}
        role="note"
        data-testid="terminal-pane-host-chip"
        title={tooltip}
        aria-label={tooltip}
        className="focus-inside shrink-0 rounded-code border border-border px-1 text-tiny"
      >
        {chip}
      </span>
      {inline && (
        <span
          data-testid="terminal-pane-cwd"
          title={inline.cwd ?? undefined}
          className="min-w-0 truncate font-mono text-muted-foreground"
        >
          {shortPath(inline.cwd ?? '')}
        </span>
      )}
      {blockActions}
    </div>
  );
}

/** The last two folders say where one is. */
export function shortPath(path: string): string {
  const parts = path.split(/[/\\]/).filter(Boolean);
  return parts.length > 2 ? `…/${parts.slice(-2).join('/')}` : path;
}

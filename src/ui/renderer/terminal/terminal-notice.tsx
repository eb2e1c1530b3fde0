import type { ReactNode } from 'react';
import { Icon, type IconName } from '../kit/icon.tsx';

interface TerminalNoticeProps {
  text: string;
  isFailure?: boolean;
  icon?: IconName;
  children?: ReactNode;
}

/** A line at the edge of a terminal: what it is about, and what the user can do. */
export function TerminalNotice({ text, isFailure = false, icon, children }: TerminalNoticeProps) {
  return (
    <div
      role="status"
      data-testid="terminal-notice"
      className="flex min-h-10 shrink-0 flex-wrap items-center gap-x-3 gap-y-1 border-y border-border-subtle px-3 py-1 text-ui"
    >
      {(isFailure || icon) && (
        <Icon name={icon ?? 'alert'} className={isFailure ? 'text-warning' : 'text-muted-foreground'} />
      )}
      <span className="min-w-40 flex-1 py-1">{text}</span>
      {children && <span className="flex shrink-0 items-center gap-2">{children}</span>}
    </div>
  );
}

/*
 * Lays out the row of small icon buttons under a message and supplies the buttons, including one
 * that copies text. The row fades in through the group-hover and group-focus-within variants, so
 * an ancestor must carry the class group/message.
 */
import type { ReactNode } from 'react';
import { useCopyToClipboard } from '../../../hooks/use-copy-to-clipboard.ts';
import { Button } from '../../../kit/button.tsx';
import { cn } from '../../../kit/class-names.ts';
import { Icon, type IconName } from '../../../kit/icon.tsx';

/** Under a message, in room that is kept for it: seen while the pointer or the keyboard is there. */
export function MessageActions({ children, className }: { children: ReactNode; className?: string }) {
  return (
    <div
      className={cn(
        'flex h-8 items-center gap-1 text-meta text-muted-foreground opacity-0 transition-opacity group-focus-within/message:opacity-100 group-hover/message:opacity-100',
        className,
      )}
    >
      {children}
    </div>
  );
}

/**
 * Leave pressed out for a plain action: undefined drops aria-pressed, while false would announce a
 * toggle that is off.
 */
interface MessageActionProps {
  icon: IconName;
  label: string;
  pressed?: boolean;
  onClick: () => void;
}

export function MessageAction({ icon, label, pressed, onClick }: MessageActionProps) {
  return (
    <Button size="icon-xs" variant="ghost" title={label} aria-label={label} aria-pressed={pressed} onClick={onClick}>
      <Icon name={icon} className="size-3.5!" />
    </Button>
  );
}

export function CopyAction({ text, label }: { text: string; label: string }) {
  // copied swaps the icon to a check mark, while the label stays the same. The click handler does
  // not wait for the result of copy.
  const { copied, copy } = useCopyToClipboard();
  return <MessageAction icon={copied ? 'check' : 'copy'} label={label} onClick={() => void copy(text)} />;
}

/*
 * Puts a small round question mark beside something and opens a popover with the children when it
 * is pressed.
 */
import type { ReactNode } from 'react';
import { Popover, PopoverContent, PopoverTrigger } from '../../kit/popover.tsx';

interface SettingsHelpPopoverProps {
  children: ReactNode;
  /**
   * Names both the trigger and the popover for screen readers. The trigger needs it, since its
   * only text is a question mark.
   */
  label: string;
}

/** Says more about what stands beside it, for who asks. */
export function SettingsHelpPopover({ children, label }: SettingsHelpPopoverProps) {
  return (
    <Popover>
      <PopoverTrigger
        aria-label={label}
        className="inline-flex size-5 shrink-0 items-center justify-center rounded-full border border-border text-tiny text-muted-foreground hover:bg-accent/60 hover:text-foreground aria-expanded:bg-accent"
      >
        ?
      </PopoverTrigger>
      <PopoverContent align="start" aria-label={label} className="p-3! text-pretty">
        {children}
      </PopoverContent>
    </Popover>
  );
}

/*
 * Combines a trigger button with a popover that holds a searchable pick list. The button shows the
 * label of the current option, and only whether the popover is open is kept here. A pick travels
 * from the list through this component to the parent, which must pass the new value back for the
 * button to change.
 */
import { type ReactNode, useState } from 'react';
import { cn } from '../../kit/class-names.ts';
import { Icon } from '../../kit/icon.tsx';
import { Popover, PopoverContent, PopoverTrigger } from '../../kit/popover.tsx';
import { PickList, type PickOption } from './pick-list.tsx';

interface PickSelectProps {
  id?: string;
  label: string;
  options: readonly PickOption[];
  value: string | undefined;
  /**
   * Also called when the current option is picked again, as neither this component nor the list
   * compares the two.
   */
  onPick: (value: string) => void;
  search: { placeholder: string; label?: string; noResults: string };
  placeholder: ReactNode;
  /**
   * Applies to the trigger, as do id, testId and className; the popover gets none of them.
   */
  disabled?: boolean;
  testId?: string;
  className?: string;
}

/** A select whose rows may say more than one line of text, and that can be searched. */
export function PickSelect(props: PickSelectProps) {
  const { id, label, options, value, onPick, search, placeholder, disabled, testId, className } = props;
  const [open, setOpen] = useState(false);
  // A value that matches no option is treated like no value: the placeholder is shown in a muted
  // colour. The button uses the label even for options with content of their own, which appears
  // only in the list.
  const current = options.find((option) => option.value === value);
  return (
    <Popover open={open} onOpenChange={setOpen}>
      <PopoverTrigger
        id={id}
        aria-label={`${label}: ${current?.label ?? ''}`}
        disabled={disabled}
        data-testid={testId}
        className={cn(
          'flex h-8 min-w-0 items-center gap-2 rounded-control border border-input bg-background pr-2 pl-2.5 text-left text-ui hover:bg-accent/60 disabled:opacity-50',
          className,
        )}
      >
        <span className={cn('min-w-0 flex-1 truncate', !current && 'text-muted-foreground')}>
          {current?.label ?? placeholder}
        </span>
        <Icon name="chevronsUpDown" className="size-3.5! text-muted-foreground" />
      </PopoverTrigger>
      <PopoverContent
        align="start"
        aria-label={label}
        className="flex max-h-[min(24rem,var(--radix-popover-content-available-height,24rem))] w-auto! min-w-(--radix-popover-trigger-width) flex-col p-0! *:max-w-[30rem]"
      >
        <PickList
          autoFocus
          label={label}
          options={options}
          value={value}
          search={search}
          onPick={(picked) => {
            // Closing is requested before the parent is told, so the popover closes even if onPick
            // throws.
            setOpen(false);
            onPick(picked);
          }}
        />
      </PopoverContent>
    </Popover>
  );
}

/*
 * Gives form controls one look: text fields and selects are native elements that share the box
 * classes, while the switch and the checkbox are Radix parts styled through their data-state
 * attribute. Each component joins the caller's class to its own and passes the other props on, so
 * values, events and refs work as on the element beneath.
 */
import { Checkbox as CheckboxParts, Switch as SwitchParts } from 'radix-ui';
import type { ComponentProps } from 'react';
import { cn } from './class-names.ts';
import { Icon } from './icon.tsx';

/**
 * Leaves out height and padding, which differ between the controls; cn does not resolve conflicts,
 * so a size set here would clash with theirs.
 */
const box =
  'w-full rounded-control border border-input bg-background text-ui focus-visible:-outline-offset-1 disabled:cursor-not-allowed disabled:opacity-50';

/**
 * Fades in two ways: when a disabled control marked as peer comes before it among its siblings, or
 * when an ancestor marked as group has data-disabled="true". The second also stops clicks on the
 * label.
 */
export function Label({ className, htmlFor, ...rest }: ComponentProps<'label'>) {
  return (
    <label
      data-slot="label"
      htmlFor={htmlFor}
      className={cn(
        'flex items-center gap-2 text-ui font-medium peer-disabled:cursor-not-allowed peer-disabled:opacity-50',
        'group-data-[disabled=true]:pointer-events-none group-data-[disabled=true]:opacity-50',
        className,
      )}
      {...rest}
    />
  );
}

export function Input({ className, ...rest }: ComponentProps<'input'>) {
  return <input className={cn(box, 'h-8 px-2.5', className)} {...rest} />;
}

export function Textarea({ className, ...rest }: ComponentProps<'textarea'>) {
  return <textarea className={cn(box, 'min-h-[80px] px-2.5 py-2', className)} {...rest} />;
}
Textarea.displayName = 'Textarea';

/**
 * The class goes to the wrapper, since that is what takes part in the caller's layout; the other
 * props go to the select. The drawn arrow replaces the native one that appearance-none removes,
 * and it ignores the pointer so that a click on it still opens the list.
 */
export function NativeSelect({ className, children, ...rest }: ComponentProps<'select'>) {
  return (
    <span className={cn('relative inline-flex', className)}>
      <select className={cn(box, 'h-8 appearance-none pr-8 pl-2.5')} {...rest}>
        {children}
      </select>
      <Icon name="chevronDown" className="pointer-events-none absolute top-2 right-2 text-muted-foreground" />
    </span>
  );
}

// The list of a native select is drawn by the system, in its own colours.
export function NativeSelectOption({ className, ...rest }: ComponentProps<'option'>) {
  // Canvas and CanvasText are a pair of CSS system colours, so text and background stay readable
  // together whatever the app's theme.
  return (
    <option data-slot="native-select-option" className={cn('bg-[Canvas] text-[CanvasText]', className)} {...rest} />
  );
}

/**
 * The thumb's travel follows from the sizes: of the 36px width, borders take 2 and padding 4,
 * which leaves 30, and a 14px thumb moved by 16px ends exactly at the far side. Change one of
 * these and the others must follow.
 */
export function Switch({ className, ...rest }: ComponentProps<typeof SwitchParts.Root>) {
  return (
    <SwitchParts.Root
      className={cn(
        'inline-flex h-5 w-9 shrink-0 items-center rounded-full border border-ui-line p-0.5 transition-colors',
        'data-[state=checked]:border-primary data-[state=checked]:bg-primary disabled:opacity-50',
        className,
      )}
      {...rest}
    >
      <SwitchParts.Thumb className="block size-3.5 rounded-full bg-ui-line transition-transform data-[state=checked]:translate-x-4 data-[state=checked]:bg-primary-foreground" />
    </SwitchParts.Root>
  );
}

/**
 * The icon's size is marked important because joined classes do not replace one another, so a
 * plain size could lose to one the icon brings.
 */
export function Checkbox({ className, ...rest }: ComponentProps<typeof CheckboxParts.Root>) {
  return (
    <CheckboxParts.Root
      className={cn(
        'inline-flex size-4 shrink-0 items-center justify-center rounded-code border border-ui-line transition-colors',
        'data-[state=checked]:border-primary data-[state=checked]:bg-primary data-[state=checked]:text-primary-foreground',
        'disabled:opacity-50',
        className,
      )}
      {...rest}
    >
      <CheckboxParts.Indicator>
        <Icon name="check" className="size-3!" strokeWidth={3} />
      </CheckboxParts.Indicator>
    </CheckboxParts.Root>
  );
}

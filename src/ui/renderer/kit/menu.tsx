/*
 * Wraps the Radix dropdown menu in the kit's look. The root keeps the open state, MenuContent
 * floats the list in a portal, and the three kinds of item share one row style. Radio and checkbox
 * items put Chosen before their label, and Radix tells it whether to show the check.
 */
import { DropdownMenu } from 'radix-ui';
import type { ComponentProps, ReactNode } from 'react';
import { aboveWebSurfaces } from '../hooks/web-surface-guard.ts';
import { cn } from './class-names.ts';
import { Icon } from './icon.tsx';
import { floatingLook } from './popover.tsx';

export const Menu = DropdownMenu.Root;
export const MenuTrigger = DropdownMenu.Trigger;
export const MenuGroup = DropdownMenu.Group;
export const MenuRadioGroup = DropdownMenu.RadioGroup;

/**
 * Styled by data-highlighted rather than hover, because Radix sets it for the pointer and for the
 * arrow keys alike.
 */
const row =
  'flex min-h-8 items-center gap-2 rounded-control px-2 text-ui outline-none data-disabled:opacity-50 data-highlighted:bg-accent';

/**
 * Radix measures the room left on the chosen side and publishes it as a CSS variable; used as the
 * maximum height, it makes a long menu scroll instead of running off the window. Props in rest
 * come last, so a caller can override the collision padding.
 */
export function MenuContent({
  className,
  sideOffset = 4,
  ...rest
}: Omit<ComponentProps<typeof DropdownMenu.Content>, 'ref'>) {
  return (
    <DropdownMenu.Portal>
      <DropdownMenu.Content
        ref={aboveWebSurfaces}
        sideOffset={sideOffset}
        collisionPadding={8}
        className={cn(
          floatingLook,
          'max-h-(--radix-dropdown-menu-content-available-height) min-w-44 overflow-y-auto p-1',
          className,
        )}
        {...rest}
      />
    </DropdownMenu.Portal>
  );
}

/**
 * The shortcut is only text at the right end of the row; it binds no key. Null or an empty string
 * shows nothing.
 */
export function MenuItem({
  className,
  shortcut,
  children,
  ...rest
}: ComponentProps<typeof DropdownMenu.Item> & { shortcut?: string | null }) {
  return (
    <DropdownMenu.Item className={cn(row, className)} {...rest}>
      {children}
      {shortcut && <span className="ml-auto pl-4 text-tiny text-muted-foreground">{shortcut}</span>}
    </DropdownMenu.Item>
  );
}

export function MenuRadioItem({ className, children, ...rest }: ComponentProps<typeof DropdownMenu.RadioItem>) {
  return (
    <DropdownMenu.RadioItem className={cn(row, className)} {...rest}>
      <Chosen />
      {children}
    </DropdownMenu.RadioItem>
  );
}

export function MenuCheckboxItem({ className, children, ...rest }: ComponentProps<typeof DropdownMenu.CheckboxItem>) {
  return (
    <DropdownMenu.CheckboxItem className={cn(row, className)} {...rest}>
      <Chosen />
      {children}
    </DropdownMenu.CheckboxItem>
  );
}

/**
 * The indicator renders nothing while its item is unchecked, so the outer span keeps a fixed size
 * and labels stay aligned. It reads the state from the surrounding item, so it must stand inside a
 * radio or checkbox item.
 */
function Chosen() {
  return (
    <span className="inline-flex size-4 shrink-0">
      <DropdownMenu.ItemIndicator>
        <Icon name="check" />
      </DropdownMenu.ItemIndicator>
    </span>
  );
}

export function MenuLabel({ children }: { children: ReactNode }) {
  return (
    <DropdownMenu.Label className="px-2 pt-2 pb-1 text-meta font-medium text-muted-foreground">
      {children}
    </DropdownMenu.Label>
  );
}

export function MenuSeparator() {
  return <DropdownMenu.Separator className="my-1 border-t border-border-subtle" />;
}

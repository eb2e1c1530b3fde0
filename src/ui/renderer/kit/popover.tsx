/*
 * Wraps the Radix popover: the root holds the open state, and PopoverContent places the panel in a
 * portal beside the trigger, or beside the anchor if there is one.
 */
import { Popover as Parts } from 'radix-ui';
import type { ComponentProps } from 'react';
import { aboveWebSurfaces } from '../hooks/web-surface-guard.ts';
import { cn } from './class-names.ts';

export const Popover = Parts.Root;
export const PopoverTrigger = Parts.Trigger;
export const PopoverAnchor = Parts.Anchor;
export const PopoverClose = Parts.Close;

// What floats looks alike everywhere: this is also the look of menus.
export const floatingLook =
  'z-40 rounded-card border border-border-strong bg-popover text-popover-foreground shadow-menu outline-none data-[state=closed]:animate-menu-out data-[state=open]:animate-menu-in';

/**
 * The collision padding keeps the panel 8px from the window's edges, and the maximum width leaves
 * the same 8px on each side when the window is narrower than the panel.
 */
export function PopoverContent({
  className,
  align = 'center',
  sideOffset = 4,
  ...rest
}: Omit<ComponentProps<typeof Parts.Content>, 'ref'>) {
  return (
    <Parts.Portal>
      <Parts.Content
        ref={aboveWebSurfaces}
        align={align}
        sideOffset={sideOffset}
        collisionPadding={8}
        className={cn(floatingLook, 'w-72 max-w-[calc(100vw-1rem)] p-4 text-ui', className)}
        {...rest}
      />
    </Parts.Portal>
  );
}

/*
 * Builds modal dialogs on the Radix parts: the root holds the open state, the trigger and close
 * parts change it, and DialogContent draws the overlay and the panel in a portal. The panel is one
 * column, with a body that scrolls and a footer that stays in view below it.
 */
import { Dialog as Parts } from 'radix-ui';
import type { ComponentProps, ReactNode } from 'react';
import { aboveWebSurfaces } from '../hooks/web-surface-guard.ts';
import { cn } from './class-names.ts';

export const Dialog = Parts.Root;
export const DialogTrigger = Parts.Trigger;
export const DialogClose = Parts.Close;

/**
 * The DOM's own title is a string tooltip, so it is taken out to let title be any node, shown as
 * the heading.
 */
export interface DialogContentProps extends Omit<ComponentProps<typeof Parts.Content>, 'title' | 'ref'> {
  title: ReactNode;
  description?: ReactNode;
  size?: 'small' | 'medium';
  /** The buttons, the harmless one first: it takes the focus. */
  footer?: ReactNode;
}

/**
 * Without a description, aria-describedby is explicitly undefined, so the panel does not point to
 * an element that was never rendered. The rest props are spread after it, so a caller can still
 * name an element of its own.
 */
export function DialogContent(props: DialogContentProps) {
  const { title, description, size = 'small', footer, className, children, ...rest } = props;
  return (
    <Parts.Portal>
      <Parts.Overlay
        ref={aboveWebSurfaces}
        className="fixed inset-0 z-50 bg-overlay/40 data-[state=closed]:animate-fade-out data-[state=open]:animate-fade-in"
      />
      <Parts.Content
        {...(description ? {} : { 'aria-describedby': undefined })}
        className={cn(
          'fixed inset-0 z-50 m-auto flex h-fit max-h-[calc(100vh-2rem)] w-[calc(100vw-2rem)] flex-col',
          'rounded-card border border-border-strong bg-popover text-read text-popover-foreground shadow-dialog outline-none',
          'data-[state=closed]:animate-dialog-out data-[state=open]:animate-dialog-in',
          size === 'small' ? 'max-w-[28rem]' : 'max-w-[40rem]',
          className,
        )}
        {...rest}
      >
        <div className="flex min-h-0 flex-col gap-3 overflow-y-auto p-4">
          <Parts.Title className="text-read font-semibold">{title}</Parts.Title>
          {description && (
            <Parts.Description className="text-ui text-muted-foreground text-pretty">{description}</Parts.Description>
          )}
          {children}
        </div>
        {footer && <div className="flex flex-wrap justify-end gap-2 p-4 pt-0">{footer}</div>}
      </Parts.Content>
    </Parts.Portal>
  );
}

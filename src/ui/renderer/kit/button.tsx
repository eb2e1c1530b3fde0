/*
 * Builds the class string of a button from a variant, a size and the caller's own classes, and
 * renders it either on a real button or on a child element. The string can also be had without the
 * component, as the calendar does for its navigation and days.
 */
import { Slot } from 'radix-ui';
import type { ComponentProps } from 'react';
import { cn } from './class-names.ts';

const variants = {
  default: 'bg-primary text-primary-foreground hover:bg-primary/90 active:bg-primary/80',
  destructive: 'bg-destructive text-destructive-foreground hover:bg-destructive/90 active:bg-destructive/80',
  outline: 'border border-input bg-background text-foreground hover:bg-accent/60 active:bg-accent',
  secondary: 'bg-secondary text-secondary-foreground hover:bg-accent active:bg-accent',
  ghost: 'text-foreground hover:bg-accent/60 active:bg-accent aria-expanded:bg-accent aria-pressed:bg-accent',
  link: 'text-primary underline-offset-3 hover:underline active:opacity-80',
} as const;

const sizes = {
  default: 'h-10 px-4',
  sm: 'h-8 px-3',
  lg: 'h-11 px-8',
  icon: 'size-10',
  'icon-xs': 'size-6',
} as const;

/**
 * Derived from the table's keys, so a new entry there is accepted as a prop without a change here.
 */
export type ButtonVariant = keyof typeof variants;
export type ButtonSize = keyof typeof sizes;

export interface ButtonProps extends ComponentProps<'button'> {
  variant?: ButtonVariant;
  size?: ButtonSize;
  /**
   * Puts the look and the props on the single child element in place of a button.
   */
  asChild?: boolean;
}

type ButtonLook = Pick<ButtonProps, 'variant' | 'size' | 'className'>;

// The look alone, for what is a button to the eye but another element to the page.
export function buttonVariants({ variant = 'default', size = 'default', className }: ButtonLook = {}): string {
  return cn(
    'inline-flex shrink-0 items-center justify-center gap-2 rounded-control text-ui font-medium whitespace-nowrap',
    'transition-colors disabled:pointer-events-none disabled:opacity-50 aria-disabled:opacity-50',
    variants[variant],
    sizes[size],
    className,
  );
}

export function Button({ variant, size, className, asChild = false, ...rest }: ButtonProps) {
  // An omitted variant or size is passed on as undefined, which lets the defaults of the called
  // function apply.
  const look = buttonVariants({ variant, size, className });
  if (asChild) return <Slot.Root className={look} {...rest} />;
  // A button inside a form submits it unless told otherwise, hence the explicit type. The caller's
  // props come later and can still set 'submit'.
  return <button type="button" className={look} {...rest} />;
}

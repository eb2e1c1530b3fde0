/*
 * Draws the inner parts of a card as plain elements. A caller's class is joined after the part's
 * own, and the remaining props go straight to the element.
 */
import type { ComponentProps } from 'react';
import { cn } from './class-names.ts';

export function CardHeader({ className, ...rest }: ComponentProps<'div'>) {
  return <div className={cn('flex flex-col gap-1 p-4', className)} {...rest} />;
}

export function CardTitle({ className, children, ...rest }: ComponentProps<'h3'>) {
  return (
    <h3 className={cn('text-read leading-tight font-semibold', className)} {...rest}>
      {children}
    </h3>
  );
}

export function CardDescription({ className, ...rest }: ComponentProps<'p'>) {
  return <p className={cn('text-ui text-muted-foreground text-pretty', className)} {...rest} />;
}

/**
 * Has no top padding, since the p-4 of a header above already makes the gap.
 */
export function CardContent({ className, ...rest }: ComponentProps<'div'>) {
  return <div className={cn('p-4 pt-0', className)} {...rest} />;
}

/*
 * Spins an icon, the loader unless another is given, and stands still when the user prefers
 * reduced motion.
 */
import type { ComponentType } from 'react';
import { cn } from './class-names.ts';
import { icons } from './icon.tsx';

export interface SpinnerProps {
  size?: 12 | 14 | 16;
  icon?: ComponentType<{ className?: string; size?: number }>;
  className?: string;
}

/**
 * Hidden from assistive technology, so the busy state must be told elsewhere.
 */
export function Spinner({ size = 14, icon: Drawing = icons.loader, className }: SpinnerProps) {
  return (
    <span
      aria-hidden="true"
      data-loader=""
      className={cn('inline-flex shrink-0 motion-safe:animate-spin', className)}
      style={{ width: size, height: size }}
    >
      <Drawing size={size} />
    </span>
  );
}

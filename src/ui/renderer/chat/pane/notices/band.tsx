/*
 * Lays out a tinted notice with an icon, its text and optional actions, as the shared frame of the
 * pane's notices. The tone sets the colours and the icon used when none is given.
 */
import type { ComponentProps, ReactNode } from 'react';
import { cn } from '../../../kit/class-names.ts';
import { Icon, type IconName } from '../../../kit/icon.tsx';

const TONES = {
  info: { box: 'border-info/25 bg-info/8', icon: 'text-info', name: 'info' },
  warning: { box: 'border-warning/25 bg-warning/8', icon: 'text-warning', name: 'warning' },
  error: { box: 'border-destructive/25 bg-destructive/8', icon: 'text-destructive', name: 'failed' },
} as const;

export interface BandProps extends ComponentProps<'div'> {
  tone?: keyof typeof TONES;
  icon?: IconName;
  actions?: ReactNode;
}

/** One line in the chat's column that says something, with what can be done about it. */
export function Band({ tone = 'warning', icon, actions, className, children, ...rest }: BandProps) {
  const look = TONES[tone];
  // The remaining props come after role, so a caller can raise it to "alert", as the unknown
  // session does. A className is merged with the band's own instead.
  return (
    <div
      role="status"
      className={cn(
        'flex min-h-10 flex-wrap items-center gap-x-2 gap-y-1 rounded-card border px-3 py-1.5 text-ui',
        look.box,
        className,
      )}
      {...rest}
    >
      <Icon name={icon ?? look.name} className={look.icon} />
      <div className="min-w-0 flex-1 basis-40 text-pretty">{children}</div>
      {actions}
    </div>
  );
}

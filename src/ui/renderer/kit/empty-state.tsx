/*
 * Fills an empty view with a title and, where given, an icon, a description, one main action and a
 * row of links. EmptyState picks the layout from its props and hands the action and the links
 * alike to ActionButton, which turns their data into buttons.
 */
import type { ComponentProps, ReactNode } from 'react';
import { Button } from './button.tsx';
import { cn } from './class-names.ts';

export interface EmptyStateAction {
  label: string;
  icon?: ReactNode;
  onClick?: () => void;
  disabled?: boolean;
  testId?: string;
}

/**
 * The DOM's title attribute is left out so that the heading text does not also become a tooltip.
 */
export interface EmptyStateProps extends Omit<ComponentProps<'div'>, 'title'> {
  title: string;
  description?: string;
  icon?: ReactNode;
  action?: EmptyStateAction;
  links?: readonly EmptyStateAction[];
  align?: 'start' | 'center';
}

/**
 * An empty description counts as none: the title then takes the muted look of a description
 * instead of standing above one. The button row is left out too when there is neither an action
 * nor a link, so no stray gap remains. Links are keyed by label, so labels must differ within one
 * list.
 */
export function EmptyState(props: EmptyStateProps) {
  const { title, description, icon, action, links = [], align = 'start', className, ...rest } = props;
  const look = align === 'center' ? 'items-center text-center' : 'items-start text-left';
  return (
    <div data-empty-state="" className={cn('flex flex-col gap-3 p-4', look, className)} {...rest}>
      {icon && (
        <span aria-hidden="true" className="text-muted-foreground">
          {icon}
        </span>
      )}
      {description ? (
        <div className="flex max-w-[36rem] flex-col gap-1">
          <p data-empty-state-title="" className="text-ui font-medium">
            {title}
          </p>
          <p data-empty-state-description="" className="text-ui text-muted-foreground text-pretty">
            {description}
          </p>
        </div>
      ) : (
        <p data-empty-state-title="" className="max-w-[36rem] text-ui text-muted-foreground text-pretty">
          {title}
        </p>
      )}
      {(action || links.length > 0) && (
        <div className="flex flex-wrap items-center gap-2">
          {action && <ActionButton action={action} />}
          {links.map((link) => (
            <ActionButton key={link.label} action={link} link />
          ))}
        </div>
      )}
    </div>
  );
}

function ActionButton({ action, link = false }: { action: EmptyStateAction; link?: boolean }) {
  // Takes testId out because the button knows it as data-testid; what stays in rest is onClick and
  // disabled.
  const { label, icon, testId, ...rest } = action;
  return (
    <Button
      size="sm"
      variant={link ? 'link' : 'outline'}
      className={link ? 'underline' : undefined}
      data-testid={testId}
      {...rest}
    >
      {icon}
      {label}
    </Button>
  );
}

/*
 * Lays out one section of a settings page: an optional heading line and the content below it. A
 * description goes behind a help popover if there is a title, and is shown as plain text if there
 * is none.
 */
import type { ReactNode } from 'react';
import { SettingsHelpPopover } from './help-popover.tsx';

interface SettingsSectionProps {
  id?: string;
  /** The name under which links lead to this section. */
  anchor?: string;
  title?: ReactNode;
  description?: ReactNode;
  badge?: ReactNode;
  /**
   * Pushed to the right end of the heading line, while the badge follows the title.
   */
  actions?: ReactNode;
  children?: ReactNode;
}

export function SettingsSection({ id, anchor, title, description, badge, actions, children }: SettingsSectionProps) {
  return (
    <section
      id={id}
      {...(anchor && { 'data-settings-section': anchor, tabIndex: -1 })}
      className="border-t border-border-subtle py-6 outline-none first-of-type:border-t-0 first-of-type:pt-0"
    >
      {(title || description || badge || actions) && (
        <div className="flex min-h-8 flex-wrap items-center gap-2 pb-3">
          {title && <h3 className="text-read font-semibold">{title}</h3>}
          {title && description && (
            <SettingsHelpPopover label={typeof title === 'string' ? title : ''}>{description}</SettingsHelpPopover>
          )}
          {!title && description && <p className="text-ui text-muted-foreground text-pretty">{description}</p>}
          {badge}
          {actions && <div className="ml-auto flex items-center gap-2">{actions}</div>}
        </div>
      )}
      <div className="flex flex-col gap-3">{children}</div>
    </section>
  );
}

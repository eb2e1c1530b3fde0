/*
 * Provides the title of a settings page in two forms. The header alone puts its description behind
 * a help popover and can take the keyboard focus when the page appears. The layout wraps a whole
 * page, shows its description as plain text and leaves focus alone.
 */
import { type ReactNode, useEffect, useRef } from 'react';
import { cn } from '../../kit/class-names.ts';
import { TEST_IDS } from '../../kit/test-ids.ts';
import { usePane } from '../../shell/panes/pane-context.ts';
import { SettingsHelpPopover } from './help-popover.tsx';

interface SettingsPageHeaderProps {
  title: ReactNode;
  description?: ReactNode;
}

export function SettingsPageHeader({ title, description }: SettingsPageHeaderProps) {
  const { focused } = usePane();
  const heading = useRef<HTMLHeadingElement>(null);
  // A ref keeps its first value, so this tells whether the pane had the focus when the header
  // mounted, whatever happens later.
  const wasFocused = useRef(focused);
  // Runs once after mounting. When the focused element is removed from the page, the browser falls
  // back to the body; the focus is moved only in that case, so an element that holds it is not
  // robbed. The heading can take it because of its tabIndex of -1, which keeps it out of the tab
  // order.
  useEffect(() => {
    // Who came here from a button that is gone goes on reading at the title.
    if (wasFocused.current && document.activeElement === document.body) heading.current?.focus({ preventScroll: true });
  }, []);
  return (
    <div className="flex items-center gap-2 pb-6">
      <h2
        ref={heading}
        tabIndex={-1}
        data-testid={TEST_IDS.settingsPageTitle}
        className="text-title font-semibold outline-none"
      >
        {title}
      </h2>
      {description && (
        <SettingsHelpPopover label={typeof title === 'string' ? title : ''}>{description}</SettingsHelpPopover>
      )}
    </div>
  );
}

/**
 * The keys are the values that maxWidth accepts. Class names are written out whole because
 * Tailwind finds them by scanning the source text.
 */
const widths = { '3xl': 'max-w-3xl', '6xl': 'max-w-6xl' } as const;

interface SettingsPageLayoutProps {
  /**
   * If title, description and actions are all empty, the header element is left out along with its
   * spacing.
   */
  title?: ReactNode;
  description?: ReactNode;
  actions?: ReactNode;
  padded?: boolean;
  maxWidth?: keyof typeof widths;
  children: ReactNode;
}

/** A page that fills the height of the view, with its own header. */
export function SettingsPageLayout(props: SettingsPageLayoutProps) {
  const { title, description, actions, padded = true, maxWidth = '6xl', children } = props;
  return (
    <div className={cn('mx-auto flex min-h-full w-full flex-col', widths[maxWidth], padded && 'px-4 py-6')}>
      {(title || description || actions) && (
        <header className="flex flex-wrap items-start gap-x-4 gap-y-2 pb-6">
          <div className="min-w-0 flex-1">
            {title && <h2 className="text-title font-semibold">{title}</h2>}
            {description && <p className="text-ui text-muted-foreground text-pretty">{description}</p>}
          </div>
          {actions && <div className="flex shrink-0 items-center gap-2">{actions}</div>}
        </header>
      )}
      <div className="min-h-0 flex-1">{children}</div>
    </div>
  );
}

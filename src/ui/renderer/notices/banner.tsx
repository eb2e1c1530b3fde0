/*
 * Draws the frame that the notices share: an icon and colours chosen by severity, the caller's
 * content, then action buttons and an optional close button. It holds no state; callers decide
 * when it appears and what its buttons do. BannerText is the plain content for those that need
 * only a title and a body.
 */
import type { ReactNode } from 'react';
import { Button } from '../kit/button.tsx';
import { cn } from '../kit/class-names.ts';
import { Icon } from '../kit/icon.tsx';
import type { NoticeSeverity } from './notice.ts';
import { severityIcons, severityText, severityWash } from './severity.ts';

interface BannerButton {
  key: string;
  label: string;
  testId: string;
  onClick: () => void;
}

export interface BannerProps {
  severity: NoticeSeverity;
  children: ReactNode;
  actions: readonly BannerButton[];
  /**
   * Left out, there is no close button, and the banner stays until its parent stops rendering it.
   */
  dismiss?: { label: string; testId: string; onClick: () => void };
  /** Only when nothing else announces the banner. */
  role?: 'alert' | 'status' | undefined;
  'data-testid': string;
  /**
   * Lets callers put data attributes of their own on the outer element; React leaves out those
   * that are undefined.
   */
  [attribute: `data-${string}`]: string | undefined;
}

// One quiet line above the panes, for as long as its cause lasts.
export function Banner({ severity, children, actions, dismiss, ...rest }: BannerProps) {
  // What is left in `rest` is the role, the test id and the data attributes, and they all go on
  // the outer element. The row may wrap, so buttons move below a long text instead of squeezing
  // it.
  return (
    <div
      className={cn(
        'flex min-h-10 flex-wrap items-center gap-x-3 gap-y-1 rounded-card border px-3 py-1 text-ui',
        severityWash[severity],
      )}
      {...rest}
    >
      <Icon name={severityIcons[severity]} className={severityText[severity]} />
      {children}
      <div className="ml-auto flex items-center gap-1">
        {actions.map(({ key, label, testId, onClick }) => (
          <Button key={key} variant="outline" className="h-7! px-2.5!" data-testid={testId} onClick={onClick}>
            {label}
          </Button>
        ))}
        {dismiss && (
          <Button
            variant="ghost"
            className="size-7! px-0!"
            aria-label={dismiss.label}
            title={dismiss.label}
            data-testid={dismiss.testId}
            onClick={dismiss.onClick}
          >
            <Icon name="close" />
          </Button>
        )}
      </div>
    </div>
  );
}

/** A title and what follows from it, in as many lines as they need. */
export function BannerText({ title, body }: { title: string; body: string }) {
  // The basis is the width at which the text would rather wrap the row than shrink further.
  return (
    <p className="min-w-0 flex-1 basis-48 py-1 text-pretty">
      <span className="font-medium">{title}</span> {body}
    </p>
  );
}

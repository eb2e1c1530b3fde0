/*
 * Renders one toast as a card: severity dot, message, at most one main button, an optional button
 * to silence its kind, a count of those waiting and a close button. It holds no state and does not
 * remove itself; clicks hand the toast to the callbacks, and the owner decides what is shown next.
 */
import { useI18n } from '../i18n-provider.tsx';
import { aboveWebSurfaces } from '../hooks/web-surface-guard.ts';
import { Button } from '../kit/button.tsx';
import { cn } from '../kit/class-names.ts';
import { Icon } from '../kit/icon.tsx';
import { MarqueeText } from '../kit/marquee-text.tsx';
import { severityDot } from './severity.ts';
import type { Toast } from './toast.ts';

export interface StatusToastProps {
  toast: Toast;
  /**
   * Zero, the default, hides the counter.
   */
  pendingCount?: number;
  onDismiss: (toast: Toast) => void;
  /**
   * Needed for the details button. Without it, a toast that has a notification falls back to its
   * own action, if there is one.
   */
  onOpen?: ((toast: Toast) => void) | undefined;
  /**
   * The silence button needs both this callback and a toast marked suppressible.
   */
  onSuppress?: ((toast: Toast) => void) | undefined;
  /** The message may take several lines. */
  wrap?: boolean;
  className?: string;
}

/**
 * Details and action share one place, and details win when both are possible. A message that may
 * not wrap goes into a marquee on a single line instead of making the card taller.
 */
export function StatusToast({
  toast,
  pendingCount = 0,
  onDismiss,
  onOpen,
  onSuppress,
  wrap = false,
  className,
}: StatusToastProps) {
  const { t } = useI18n();
  const { severity, message, kind, notification, action, suppressible } = toast;
  return (
    <div
      ref={aboveWebSurfaces}
      data-testid="status-toast"
      data-severity={severity}
      data-notice-kind={kind}
      className={cn(
        'flex min-h-10 max-w-full items-center gap-2 rounded-card border border-border-strong bg-popover py-1 pr-1.5 pl-3 text-ui text-popover-foreground shadow-menu',
        className,
      )}
    >
      <span aria-hidden="true" className={cn('size-1.5 shrink-0 rounded-full', severityDot[severity])} />
      {wrap ? (
        <p data-testid="status-toast-message" className="min-w-0 py-1 text-pretty">
          {message}
        </p>
      ) : (
        <MarqueeText text={message} className="flex-1" data-testid="status-toast-message" />
      )}
      <div className="ml-auto flex shrink-0 items-center">
        {notification && onOpen ? (
          <ToastButton label={t('statusBar.toastDetailsAction')} onClick={() => onOpen(toast)} />
        ) : (
          action && (
            <ToastButton
              label={action.label}
              testId="status-toast-action"
              onClick={() => {
                // The action runs before the toast is dismissed, so if it throws, onDismiss is not
                // reached and the toast stays.
                action.run();
                onDismiss(toast);
              }}
            />
          )
        )}
        {suppressible && onSuppress && (
          <ToastButton
            label={t('statusBar.toastSuppressAction')}
            testId="status-toast-suppress"
            onClick={() => onSuppress(toast)}
            quiet
          />
        )}
        {pendingCount > 0 && (
          <span
            title={t('statusBar.toastsWaiting', { count: pendingCount })}
            className="mx-1 rounded-full border px-1.5 text-tiny text-muted-foreground tabular-nums"
          >
            +{pendingCount}
          </span>
        )}
        <Button
          variant="ghost"
          className="size-7! px-0!"
          aria-label={t('statusBar.toastDismissAriaLabel')}
          title={t('statusBar.toastDismissAriaLabel')}
          data-testid="status-toast-dismiss"
          onClick={() => onDismiss(toast)}
        >
          <Icon name="close" />
        </Button>
      </div>
    </div>
  );
}

interface ToastButtonProps {
  label: string;
  testId?: string;
  onClick: () => void;
  quiet?: boolean;
}

/**
 * The exclamation marks make these sizes and colours important, so that they win over the styles
 * of the ghost variant.
 */
const ToastButton = ({ label, testId, onClick, quiet }: ToastButtonProps) => (
  <Button
    variant="ghost"
    className={cn('h-7! px-2!', quiet && 'text-muted-foreground!')}
    data-testid={testId}
    onClick={onClick}
  >
    {label}
  </Button>
);

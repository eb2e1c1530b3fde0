/*
 * Catches errors thrown while its children render and shows an alert in their place. An error goes
 * first to getDerivedStateFromError, which switches render to the fallback, then to
 * componentDidCatch, which logs it. A retry runs the owner's onReset and clears the state, so the
 * children are rendered anew; if they throw again, the same path starts over.
 */
import { Component, type ErrorInfo, type ReactNode } from 'react';
import { t } from '../../../i18n/runtime.ts';
import { Button } from './button.tsx';
import { Icon } from './icon.tsx';

export interface ErrorBoundaryProps {
  boundaryName?: string;
  compact?: boolean;
  fallback?: string;
  fallbackTestId?: string;
  onReset?: (error: unknown) => void;
  children?: ReactNode;
}

/**
 * A flag of its own is needed because any value can be thrown, undefined included, so error alone
 * cannot tell whether something failed.
 */
interface ErrorBoundaryState {
  hasError: boolean;
  error: unknown;
}

// Keeps a failing view from taking the window down with it.
export class ErrorBoundary extends Component<ErrorBoundaryProps, ErrorBoundaryState> {
  override state: ErrorBoundaryState = { hasError: false, error: undefined };

  /**
   * React calls this during rendering, so it only computes state; logging waits for
   * componentDidCatch, which runs once the fallback is committed.
   */
  static getDerivedStateFromError(error: unknown): ErrorBoundaryState {
    return { hasError: true, error };
  }

  override componentDidCatch(error: unknown, info: ErrorInfo): void {
    console.error(`[qor] render error in boundary='${this.#name()}':`, error, info.componentStack);
  }

  override render(): ReactNode {
    if (!this.state.hasError) return this.props.children;
    // The retry button appears only with an onReset, while the reload button is part of both
    // fallbacks.
    const { compact, fallback, fallbackTestId, onReset } = this.props;
    const links = (
      <>
        {onReset && (
          <Button variant="link" size="sm" className="underline" onClick={this.#retry}>
            {t('errorBoundary.retryButton')}
          </Button>
        )}
        <Button variant="link" size="sm" className="underline" onClick={() => window.location.reload()}>
          {t('errorBoundary.reloadButton')}
        </Button>
      </>
    );
    if (compact) {
      return (
        <div
          role="alert"
          data-testid={fallbackTestId}
          className="flex min-h-8 flex-wrap items-center gap-2 rounded-control bg-warning/10 px-3 text-ui"
        >
          <Icon name="warning" className="text-warning" />
          <span className="min-w-0 flex-1 py-1">{fallback ?? t('errorBoundary.compactFallback')}</span>
          {links}
        </div>
      );
    }
    return (
      <div
        role="alert"
        data-testid={fallbackTestId}
        className="flex size-full flex-col items-center justify-center gap-3 p-6 text-center text-ui"
      >
        <p className="max-w-[28rem] text-pretty">{fallback ?? t('errorBoundary.fullFallback')}</p>
        <div className="flex items-center gap-2">{links}</div>
      </div>
    );
  }

  #name(): string {
    return this.props.boundaryName ?? '<root>';
  }

  /**
   * An arrow field keeps its this when handed to onClick as a bare function.
   */
  #retry = (): void => {
    try {
      // Runs before the state is cleared, so the owner can mend the cause before the children
      // render again, and the hook still receives the caught error.
      this.props.onReset?.(this.state.error);
    } catch (error) {
      console.error(`[qor] onReset hook threw in boundary='${this.#name()}':`, error);
    }
    // Stands after the try block, so a hook that throws is logged but does not leave the user
    // stuck on the fallback.
    this.setState({ hasError: false, error: undefined });
  };
}

/*
 * Lays out an approval card: scrolling content, then an error, then a warning, then the row of
 * decisions. It takes its own props out and passes the rest on to the row unchanged, while the
 * same callbacks feed the card's keyboard handling, so keys and buttons lead to the same answers.
 */
import type { ReactNode } from 'react';
import { Icon } from '../kit/icon.tsx';
import { DecisionRow, type DecisionRowProps, useCardKeys } from './decision-row.tsx';

interface CardBodyProps extends DecisionRowProps {
  /** Attributes by which others find the card. */
  attributes?: object;
  requireExplicit: boolean;
  /**
   * Compared with undefined, so an empty string would still show an empty alert.
   */
  error?: string | undefined;
  errorTestId?: string;
  warning?: string | undefined;
  warningTestId?: string;
  children: ReactNode;
}

/** What is asked scrolls; the decision stays in sight. */
export function CardBody(props: CardBodyProps) {
  const { attributes, requireExplicit, error, errorTestId, warning, warningTestId, children, ...row } = props;
  const { lockedReason, incompleteReason, hasShortcuts, onDeny, onAllow } = row;
  // The row disables its allow button while something is missing. Withholding onAllow here does
  // the same for the letter A, which would otherwise get round the disabled button.
  const keys = useCardKeys({
    isLocked: lockedReason !== undefined,
    requireExplicit,
    onDeny,
    onAllow: incompleteReason === undefined ? onAllow : undefined,
    hasShortcuts,
  });
  // The key props are spread after the attributes, so a caller can't replace the ref, the tab
  // index or the key handler by accident.
  return (
    <div {...attributes} {...keys} className="flex min-h-0 flex-col gap-3 outline-none">
      <div className="-mx-1 flex min-h-0 flex-col gap-3 overflow-y-auto px-1">{children}</div>
      {error !== undefined && (
        <p role="alert" data-testid={errorTestId} className="flex items-center gap-2 text-ui">
          <Icon name="failed" className="text-destructive" />
          {error}
        </p>
      )}
      {warning !== undefined && (
        <p role="status" data-testid={warningTestId} className="flex items-center gap-2 text-ui">
          <Icon name="warning" className="text-warning" />
          {warning}
        </p>
      )}
      <DecisionRow {...row} />
    </div>
  );
}

/*
 * Lays out the sheet of a side panel with a resize handle before its content. It keeps no width of
 * its own: the handle gets the caller's width and limits and hands changes and commits straight to
 * the caller's callbacks. The sheet fills its container, so it grows when that container gets the
 * new width.
 */
import type { ReactNode, RefObject } from 'react';
import { PANEL_MIN_WIDTH } from '../../hooks/panel-layout.ts';
import { useI18n } from '../../i18n-provider.tsx';
import { ResizeHandle } from '../../kit/resize-handle.tsx';

export interface SidePanelAsideProps {
  testId: string;
  label: string;
  width: number;
  minWidth: number;
  /**
   * May be below `minWidth`; the handle's upper limit is then raised, so a minimum of 320 and a
   * maximum of 280 give 320 for both.
   */
  maxWidth: number;
  onWidthChange: (width: number) => void;
  onWidthCommit: (width: number) => void;
  /** Follows the handle at once, without waiting for a render. */
  resizeElementRef?: RefObject<HTMLElement | null>;
  splitterTestId: string;
  children: ReactNode;
}

/** The sheet of a side panel, with the handle that makes it wider. */
export function SidePanelAside(props: SidePanelAsideProps) {
  const { testId, label, width, minWidth, maxWidth, resizeElementRef, splitterTestId, children } = props;
  const { t } = useI18n();
  return (
    <aside
      data-testid={testId}
      aria-label={label}
      className="relative size-full pl-2 group-data-[panel-mode=overlay]/panel:pl-0"
    >
      <ResizeHandle
        edge="start"
        variant="inset"
        width={width}
        min={minWidth}
        max={Math.max(minWidth, maxWidth)}
        resetWidth={PANEL_MIN_WIDTH}
        ariaLabel={t('chatPreviewRail.resizePanel')}
        data-testid={splitterTestId}
        onWidthChange={props.onWidthChange}
        onWidthCommit={props.onWidthCommit}
        {...(resizeElementRef && { applyElementRef: resizeElementRef })}
      />
      <div className="@container flex size-full min-w-0 flex-col overflow-hidden rounded-card border border-border-subtle bg-background group-data-[panel-mode=overlay]/panel:border-border-strong">
        {children}
      </div>
    </aside>
  );
}

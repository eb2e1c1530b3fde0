/*
 * Shows the zoom in the toolbar and offers the buttons that change it. The indicator appears while
 * the level differs from 0 and opens a popover with the controls, which also work on their own.
 * Both read the same store through useZoom, so a step taken in the popover changes the percentage
 * and the icon at once.
 */
import { type SyntheticEvent, use } from 'react';
import { useI18n } from '../i18n-provider.tsx';
import { Button } from '../kit/button.tsx';
import { Icon } from '../kit/icon.tsx';
import { Popover, PopoverContent, PopoverTrigger } from '../kit/popover.tsx';
import { OverflowMenuContext, ToolbarButton } from '../kit/toolbar-button.tsx';
import { useZoom, zoomPercent } from './zoom.ts';

/**
 * Bounds for the buttons here, in zoom levels and not in percent. The store's set does not apply
 * them itself.
 */
const MIN_LEVEL = -8;
const MAX_LEVEL = 8;
const ownClick = (event: SyntheticEvent) => event.stopPropagation(); // two on the title band would resize the window

export function ZoomIndicator() {
  const { t } = useI18n();
  const { level } = useZoom();
  const inMenu = use(OverflowMenuContext);
  // The popover is part of what goes away here, so resetting to 0 from inside it closes it as
  // well. The hooks above must run before this return.
  if (level === 0) return null;
  const label = `${t('appearanceTab.zoom')} ${zoomPercent(level)}% (Cmd/Ctrl+= / Cmd/Ctrl+-)`;
  return (
    <Popover>
      <PopoverTrigger asChild>
        <ToolbarButton
          variant="ghost"
          className="h-8! w-8 px-0!"
          menuLabel={t('appearanceTab.zoom')}
          aria-label={label}
          title={label}
          data-testid="zoom-indicator"
          onDoubleClick={ownClick}
        >
          <Icon name={level > 0 ? 'zoomIn' : 'zoomOut'} />
        </ToolbarButton>
      </PopoverTrigger>
      <PopoverContent
        align="end"
        aria-label={t('appearanceTab.zoom')}
        className="w-auto! p-2!"
        onDoubleClick={ownClick}
        onFocusOutside={(event) => {
          // Without this the popover would close as soon as the pointer moved from its row towards
          // the controls.
          if (inMenu) event.preventDefault(); // a menu takes the focus whenever the pointer leaves one of its rows
        }}
      >
        <ZoomControls />
      </PopoverContent>
    </Popover>
  );
}

export function ZoomControls() {
  const { t } = useI18n();
  const { level, error, set } = useZoom();
  // Makes a click handler for a target level and keeps that level in range: at 8 a step to 9 stays
  // at 8. The promise is dropped because set catches a failed save itself and reports it through
  // error.
  const step = (to: number) => () => void set(Math.min(MAX_LEVEL, Math.max(MIN_LEVEL, to)));
  const square = 'size-8! px-0!';
  return (
    <div role="group" aria-label={t('appearanceTab.zoom')} data-testid="zoom-controls">
      <div className="flex items-center gap-1">
        <Button
          variant="ghost"
          className={square}
          aria-label={`${t('be_main.menuZoomOut')} (Cmd/Ctrl+-)`}
          disabled={level === MIN_LEVEL}
          onClick={step(level - 1)}
        >
          −
        </Button>
        <span aria-live="polite" className="w-12 text-center tabular-nums">
          {zoomPercent(level)}%
        </span>
        <Button
          variant="ghost"
          className={square}
          aria-label={`${t('be_main.menuZoomIn')} (Cmd/Ctrl+=)`}
          disabled={level === MAX_LEVEL}
          onClick={step(level + 1)}
        >
          +
        </Button>
        <Button
          variant="ghost"
          className="h-8! px-2!"
          aria-label={`${t('be_main.menuResetZoom')} (Cmd/Ctrl+Num0)`}
          disabled={level === 0}
          onClick={step(0)}
        >
          {t('appearanceTab.zoomReset')}
        </Button>
      </div>
      {error && (
        <p role="alert" className="px-2 pt-1 text-meta text-destructive">
          {error}
        </p>
      )}
    </div>
  );
}

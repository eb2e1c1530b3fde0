/*
 * Draws the top band of the window in one of four forms: nothing, a plain band, a band beside the
 * native buttons of macOS, or one with its own minimize, maximize and close buttons. Platform,
 * fullscreen state and content decide which. Maximized and fullscreen changes come in through the
 * bridge on globalThis, and clicks on the buttons go out through it.
 */
import { type MouseEvent, type ReactNode, useEffect, useState } from 'react';
import {
  BAND_EDGE_PAD,
  BAND_LEAD_PAD_DARWIN,
  BAND_LEAD_PAD_LINUX,
  CHROME_BAND_HEIGHT,
  WINDOW_CONTROL_BUTTON_WIDTH,
} from '../../../shared/shell-geometry.ts';
import { useI18n } from '../i18n-provider.tsx';
import { cn } from '../kit/class-names.ts';
import { Icon, type IconName } from '../kit/icon.tsx';
import { type QorPlatform, readQorPlatform } from '../qor-api.ts';

interface WindowBridge {
  minimize(): unknown;
  toggleMaximize(): unknown;
  close(): unknown;
  onMaximizedChanged(handler: (maximized: boolean) => void): () => void;
  onFullscreenChanged(handler: (fullscreen: boolean) => void): () => void;
}

/**
 * Looked up at each call and undefined where no bridge was set, which is why callers use optional
 * chaining.
 */
const windowBridge = (): WindowBridge | undefined => (globalThis as { qorWindow?: WindowBridge }).qorWindow;

export interface CustomTitleBarProps {
  children?: ReactNode;
  /** Left padding that the content needs, if that is more than the window's own buttons take. */
  leadClearance?: number;
  /**
   * Without it the band is gone in fullscreen. With it the content stays in a plain band, without
   * window buttons or dragging.
   */
  keepVisibleInFullscreen?: boolean;
}

// The window has no title bar of the system: this band holds the toolbar, moves the window, and outside macOS draws the
// window's buttons.
export function CustomTitleBar({ children, leadClearance = 0, keepVisibleInFullscreen = false }: CustomTitleBarProps) {
  // Passed as a function, so the platform is read on the first render and then kept.
  const [platform] = useState(readQorPlatform);
  // Has to stay above the early returns, because React needs the same hooks on each render.
  const { maximized, fullscreen } = useWindowState(platform !== undefined);

  if (fullscreen && !keepVisibleInFullscreen) return null;
  if (!platform || fullscreen) {
    if (!children) return null;
    return (
      <Band testId="custom-titlebar-plain" lead={Math.max(BAND_EDGE_PAD, leadClearance)}>
        {children}
      </Band>
    );
  }
  // The larger one wins, they are not added: buttons that take 70 pixels and a clearance of 90
  // give 90.
  const lead = Math.max(leadPadding(platform), leadClearance);
  if (platform.isDarwin) {
    return (
      <Band testId="custom-titlebar-darwin" lead={lead} movesWindow>
        {children}
      </Band>
    );
  }
  const leading = platform.windowControls === 'leading';
  const controls = <WindowControls leading={leading} maximized={maximized} />;
  // Buttons at the trailing end run up to the window edge, so that side gets no padding. Leading
  // buttons lie over the start of the band, where the lead padding holds their place.
  return (
    <Band
      testId="custom-titlebar"
      lead={lead}
      trail={leading ? BAND_EDGE_PAD : 0}
      placement={platform.windowControls}
      movesWindow
    >
      {leading && controls}
      <div className="flex min-w-0 flex-1 items-center">{children}</div>
      {!leading && controls}
    </Band>
  );
}

/**
 * No default case: under strict checks a new kind of placement without a case is a type error, not
 * an undefined padding.
 */
function leadPadding({ windowControls }: QorPlatform): number {
  switch (windowControls) {
    case 'native':
      return BAND_LEAD_PAD_DARWIN;
    case 'leading':
      return BAND_LEAD_PAD_LINUX;
    case 'trailing':
      return BAND_EDGE_PAD;
  }
}

/**
 * Both start as false and change only when the bridge reports something, so without a platform or
 * a bridge they stay false.
 */
function useWindowState(known: boolean) {
  const [maximized, setMaximized] = useState(false);
  const [fullscreen, setFullscreen] = useState(false);
  useEffect(() => {
    const bridge = known ? windowBridge() : undefined;
    if (!bridge) return undefined;
    const releases = [bridge.onMaximizedChanged(setMaximized), bridge.onFullscreenChanged(setFullscreen)];
    return () => releases.forEach((release) => release());
  }, [known]);
  return { maximized, fullscreen };
}

interface BandProps {
  testId: string;
  lead: number;
  trail?: number;
  placement?: string;
  movesWindow?: boolean;
  children: ReactNode;
}

/**
 * The double click handler climbs from the clicked element with closest, so the icon inside a
 * button counts as the button and does not maximize the window.
 */
function Band({ testId, lead, trail = BAND_EDGE_PAD, placement, movesWindow = false, children }: BandProps) {
  const toggleMaximize = (event: MouseEvent) => {
    // Two quick clicks on a button are two clicks.
    if (!(event.target as Element).closest('button, a, input')) windowBridge()?.toggleMaximize();
  };
  return (
    <header
      data-testid={testId}
      data-window-controls={placement}
      {...(movesWindow && { onDoubleClick: toggleMaximize })}
      className={cn('relative flex shrink-0 items-center gap-1', movesWindow && 'drag-region')}
      style={{ height: CHROME_BAND_HEIGHT, paddingLeft: lead, paddingRight: trail }}
    >
      {children}
    </header>
  );
}

function WindowControls({ leading, maximized }: { leading: boolean; maximized: boolean }) {
  const { t } = useI18n();
  const minimize = (
    <ControlButton
      key="minimize"
      testId="titlebar-minimize"
      icon="windowMinimize"
      label={t('customTitleBar.minimize')}
      onClick={() => windowBridge()?.minimize()}
    />
  );
  const maximize = (
    <ControlButton
      key="maximize"
      testId="titlebar-maximize"
      icon={maximized ? 'windowRestore' : 'windowMaximize'}
      label={t(maximized ? 'customTitleBar.restore' : 'customTitleBar.maximize')}
      onClick={() => windowBridge()?.toggleMaximize()}
    />
  );
  const close = (
    <ControlButton
      key="close"
      testId="titlebar-close"
      icon="close"
      label={t('customTitleBar.close')}
      onClick={() => windowBridge()?.close()}
      closes
    />
  );
  // Leading buttons are taken out of the flow and pinned to the left of the band, with close
  // first. The elements carry keys because they are rendered from an array.
  return (
    <div
      data-testid="titlebar-controls"
      className={cn('no-drag-region flex h-full shrink-0', leading && 'absolute top-0 left-0')}
    >
      {leading ? [close, minimize, maximize] : [minimize, maximize, close]}
    </div>
  );
}

interface ControlButtonProps {
  testId: string;
  icon: IconName;
  label: string;
  onClick: () => void;
  closes?: boolean;
}

function ControlButton({ testId, icon, label, onClick, closes = false }: ControlButtonProps) {
  return (
    <button
      type="button"
      data-testid={testId}
      aria-label={label}
      title={label}
      onClick={onClick}
      style={{ width: WINDOW_CONTROL_BUTTON_WIDTH }}
      className={cn(
        'focus-inside flex h-full items-center justify-center transition-colors',
        closes ? 'hover:bg-destructive hover:text-destructive-foreground' : 'hover:bg-accent/60 active:bg-accent',
      )}
    >
      <Icon name={icon} className="size-3.5!" />
    </button>
  );
}

/*
 * Draws the button behind the sidebar's view entries, either as a full row or as a bare icon in
 * the rail. SidebarViewButton first decides whether a preview is wanted. If so, PreviewedButton
 * obtains the extra props from usePreview and hands them on; both ways end in ViewButton, which
 * does all the drawing. The click handlers come from outside, as the button knows nothing of
 * navigation.
 */
import type { ReactNode } from 'react';
import { RAIL_CONTROL_SIZE_CLASS } from '../../../../shared/shell-geometry.ts';
import { cn } from '../../kit/class-names.ts';
import type { PreviewData } from '../preview/preview-controller.ts';
import { usePreview } from '../preview/use-preview.ts';
import type { ViewHandlers } from './view-handlers.ts';

const tones = {
  accent: {
    active: 'bg-accent text-foreground',
    rest: 'text-muted-foreground hover:bg-accent/60 hover:text-foreground',
  },
  // In a menu the row that the keyboard is on looks like one that is pointed at.
  menu: { active: 'bg-accent text-foreground', rest: 'text-foreground hover:bg-accent/60 focus:bg-accent' },
} as const;

export interface SidebarViewButtonProps extends Partial<ViewHandlers> {
  viewKey?: string | undefined;
  label: string;
  icon: ReactNode;
  active?: boolean;
  /** Of the rail: the icon alone. */
  collapsed?: boolean;
  tone?: keyof typeof tones;
  testId?: string | undefined;
  title?: string | undefined;
  tooltip?: string | undefined;
  /**
   * Left out when collapsed, whereas iconBadge stays on the icon.
   */
  trailing?: ReactNode;
  /**
   * Takes the button out of the Tab order. SidebarGroupButton finds its rows by this role and
   * moves the focus among them.
   */
  role?: 'menuitem';
  /** On the corner of the icon. */
  iconBadge?: ReactNode;
  tourAnchor?: string | undefined;
  preview?: PreviewData;
}

// One entry that leads to a view: a row, or a square in the rail.
export function SidebarViewButton({ preview, ...props }: SidebarViewButtonProps) {
  // A hook must not be called conditionally, so the choice falls between two components. When a
  // preview appears or goes away, React mounts the button anew.
  return preview ? <PreviewedButton {...props} preview={preview} /> : <ViewButton {...props} />;
}

function PreviewedButton({ preview, ...props }: SidebarViewButtonProps & { preview: PreviewData }) {
  // The title from usePreview is taken out, and ViewButton sets none of its own when previewed is
  // given, so no native tooltip competes with the preview.
  const { title: _title, ...previewed } = usePreview(preview, undefined, props.tooltip ?? props.title ?? props.label);
  return <ViewButton {...props} previewed={previewed} />;
}

/**
 * The previewed props are spread after title, onClick and onAuxClick but before className, so they
 * can replace the former and not the latter.
 */
function ViewButton(props: Omit<SidebarViewButtonProps, 'preview'> & { previewed?: object }) {
  const { viewKey, label, icon, active = false, collapsed = false, tone = 'accent', testId, title, tooltip } = props;
  const { trailing, role, iconBadge, tourAnchor, previewed, onClick, onAuxClick } = props;
  // The rail shows no label, so there the hint falls back to it. A full row without tooltip or
  // title gets no hint.
  const hint = collapsed ? (tooltip ?? title ?? label) : (tooltip ?? title);
  return (
    <button
      type="button"
      role={role}
      tabIndex={role === 'menuitem' ? -1 : undefined}
      aria-label={collapsed ? label : undefined}
      aria-current={active ? 'page' : undefined}
      data-testid={testId}
      data-viewkey={viewKey}
      data-tour-anchor={tourAnchor}
      title={previewed ? undefined : hint}
      onClick={onClick}
      onAuxClick={onAuxClick}
      {...previewed}
      className={cn(
        'focus-inside relative flex shrink-0 items-center rounded-control text-ui',
        collapsed ? `${RAIL_CONTROL_SIZE_CLASS} justify-center` : 'h-8 w-full gap-2 px-2 text-left',
        active ? tones[tone].active : tones[tone].rest,
      )}
    >
      {active && <span aria-hidden="true" className="absolute inset-y-1.5 left-0 w-0.5 rounded-full bg-foreground" />}
      <span className="relative inline-flex shrink-0">
        {icon}
        {iconBadge}
      </span>
      {!collapsed && <span className="min-w-0 flex-1 truncate">{label}</span>}
      {!collapsed && trailing}
    </button>
  );
}

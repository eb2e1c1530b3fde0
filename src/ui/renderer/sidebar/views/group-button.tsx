/*
 * Draws one sidebar button that opens a menu to its right, for entries that share a group. The
 * caller supplies the rows through children and gets a function that closes the menu. Opening puts
 * the focus on the first row, and from then on the key handler moves it by looking the rows up in
 * the DOM. Rows therefore take part only if they have the role menuitem.
 */
import { type KeyboardEvent, type ReactNode, useState } from 'react';
import { RAIL_CONTROL_SIZE_CLASS } from '../../../../shared/shell-geometry.ts';
import { useI18n } from '../../i18n-provider.tsx';
import { cn } from '../../kit/class-names.ts';
import { Icon, type IconName } from '../../kit/icon.tsx';
import { Popover, PopoverContent, PopoverTrigger } from '../../kit/popover.tsx';

interface SidebarGroupButtonProps {
  group: string;
  label: string;
  icon: IconName;
  containsActive: boolean;
  /** Something in it waits for the user. */
  attention: boolean;
  /**
   * In the rail only the icon is drawn, so the label moves to aria-label and title.
   */
  collapsed: boolean;
  /** The rows of the menu, which close it. */
  children: (close: () => void) => ReactNode;
}

// One entry for several views.
export function SidebarGroupButton(props: SidebarGroupButtonProps) {
  const { group, label, icon, containsActive, attention, collapsed, children } = props;
  const { t } = useI18n();
  // Held here and not left to the popover, so that a row can close the menu through the function
  // passed to children.
  const [open, setOpen] = useState(false);
  const id = `sidebar-group-${group}`;
  return (
    <Popover open={open} onOpenChange={setOpen}>
      <PopoverTrigger asChild>
        <button
          type="button"
          aria-haspopup="menu"
          aria-label={collapsed ? label : undefined}
          title={collapsed ? label : undefined}
          data-testid={id}
          data-active={containsActive ? 'true' : undefined}
          className={cn(
            'focus-inside flex shrink-0 items-center rounded-control text-ui hover:bg-accent/60 hover:text-foreground',
            'aria-expanded:bg-accent aria-expanded:text-foreground',
            collapsed ? `${RAIL_CONTROL_SIZE_CLASS} justify-center` : 'h-8 w-full gap-2 px-2 text-left',
            containsActive ? 'text-foreground' : 'text-muted-foreground',
          )}
        >
          <span className="relative inline-flex shrink-0">
            <Icon name={icon} />
            {attention && (
              <span
                role="img"
                aria-label={t('pendingAnswerDot.label')}
                title={t('pendingAnswerDot.label')}
                data-testid={`${id}-pending-answer`}
                className="absolute -top-0.5 -right-0.5 size-2 rounded-full bg-glass-warning"
              />
            )}
          </span>
          {!collapsed && <span className="min-w-0 flex-1 truncate">{label}</span>}
          {!collapsed && <Icon name="chevronRight" className="size-3.5!" />}
        </button>
      </PopoverTrigger>
      <PopoverContent
        id={`${id}-menu`}
        role="menu"
        aria-label={label}
        data-testid={`${id}-menu`}
        side="right"
        align="start"
        sideOffset={8}
        className="w-56! p-1!"
        onOpenAutoFocus={(event) => {
          // Without this the popover would place the focus itself after opening, and the arrow
          // keys might not start from the first row.
          event.preventDefault();
          itemsOf(event.currentTarget as HTMLElement)[0]?.focus();
        }}
        onKeyDown={moveInMenu}
      >
        {children(() => setOpen(false))}
      </PopoverContent>
    </Popover>
  );
}

/**
 * Read afresh on each use, because the rows come from the caller and can change while the menu is
 * open. The result is in document order.
 */
const itemsOf = (menu: HTMLElement) => [...menu.querySelectorAll<HTMLElement>('[role="menuitem"]')];

/**
 * Movement wraps around. With three rows, ArrowDown on index 2 gives (2 + 1) % 3 = 0, and ArrowUp
 * on index 0 gives 2. If no row has the focus the index is -1, so ArrowDown goes to the first row
 * and ArrowUp to the last.
 */
function moveInMenu(event: KeyboardEvent<HTMLElement>): void {
  const items = itemsOf(event.currentTarget);
  const index = items.indexOf(document.activeElement as HTMLElement);
  const targets: Record<string, number> = {
    ArrowDown: (index + 1) % items.length,
    ArrowUp: index <= 0 ? items.length - 1 : index - 1,
    Home: 0,
    End: items.length - 1,
  };
  const target = targets[event.key];
  // Other keys keep their default action, so Enter still presses the focused row.
  if (target === undefined) return;
  event.preventDefault();
  items[target]?.focus();
}

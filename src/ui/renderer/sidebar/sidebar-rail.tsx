/*
 * Lays out four ready-made nodes in one scrolling navigation column, with a thin rule above the
 * views. It holds no state and handles no events: whoever passes the nodes decides what they do.
 */
import type { ReactNode } from 'react';
import { useI18n } from '../i18n-provider.tsx';

interface SidebarRailProps {
  project: ReactNode;
  launchers: ReactNode;
  views: ReactNode;
  footer: ReactNode;
}

// The sidebar folded to a column of squares.
export function SidebarRail({ project, launchers, views, footer }: SidebarRailProps) {
  const { t } = useI18n();
  // Shared by three groups; the footer adds `mt-auto`, which takes up the spare height and so
  // pushes it to the bottom.
  const column = 'flex flex-col items-center gap-0.5';
  return (
    <nav
      aria-label={t('sidebar.railAriaLabel')}
      data-testid="sidebar-rail"
      className="flex min-h-0 flex-1 flex-col items-center gap-2 overflow-x-hidden overflow-y-auto"
    >
      {project}
      <div data-testid="sidebar-rail-launchers" className={column}>
        {launchers}
      </div>
      <hr className="w-6 border-t border-border-subtle" />
      <div data-testid="sidebar-rail-views" className={column}>
        {views}
      </div>
      <div data-testid="sidebar-rail-footer" className={`${column} mt-auto`}>
        {footer}
      </div>
    </nav>
  );
}

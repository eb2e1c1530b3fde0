/*
 * Draws a fixed-height header for one workspace entry: an optional back button, an icon chosen
 * from the entry's name, the name above a subtitle, and whatever actions the caller hands in. It
 * holds no state, and going back is left to the caller's `onBack`.
 */
import type { ReactNode } from 'react';
import type { WorkspaceEntry } from '../../../contract/types/workspace.ts';
import { Button } from '../kit/button.tsx';
import { Icon } from '../kit/icon.tsx';
import { FILE_KINDS, fileKindOf } from './file-kinds.ts';

interface FolderViewerHeaderProps {
  entry: WorkspaceEntry;
  subtitle: string;
  actions?: ReactNode;
  /**
   * Without this object no back button is drawn. The button shows just an arrow, so `label` serves
   * both as its tooltip and as its accessible name.
   */
  back?: { label: string; onBack: () => void };
}

export function FolderViewerHeader({ entry, subtitle, actions, back }: FolderViewerHeaderProps) {
  const { name } = entry;
  return (
    <header
      data-testid="folder-viewer-header"
      className="flex h-11 shrink-0 items-center gap-2 border-b border-border-subtle px-3"
    >
      {back && (
        <Button
          size="icon-xs"
          variant="ghost"
          data-testid="folder-viewer-back"
          aria-label={back.label}
          title={back.label}
          onClick={back.onBack}
        >
          <Icon name="arrowLeft" />
        </Button>
      )}
      <Icon name={FILE_KINDS[fileKindOf(name)].icon} className="text-muted-foreground" />
      <div className="min-w-0 flex-1">
        <h3 title={name} className="truncate text-ui font-medium">
          {name}
        </h3>
        <p data-testid="folder-viewer-subtitle" className="truncate text-meta text-muted-foreground">
          {subtitle}
        </p>
      </div>
      {actions}
    </header>
  );
}

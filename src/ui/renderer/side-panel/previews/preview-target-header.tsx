/*
 * Shows the icon and title of a target on one line, with a detail beside them when it adds
 * something.
 */
import { Icon } from '../../kit/icon.tsx';
import { type PreviewTarget, previewTargetIcon } from './preview-target.ts';

/** Names what is looked at, for the viewers that do not do so themselves. */
export function PreviewTargetHeader({ target }: { target: PreviewTarget }) {
  const { kind, title, subtitle, sourceLabel } = target;
  // An empty subtitle also falls back to the source. A detail equal to the title is left out
  // below.
  const detail = subtitle || sourceLabel;
  return (
    <header className="flex items-center gap-2">
      <Icon name={previewTargetIcon(kind)} className="text-muted-foreground" />
      <h3 title={title} className="min-w-0 shrink truncate text-ui font-medium">
        {title}
      </h3>
      {detail !== title && (
        <span title={detail} className="min-w-0 flex-1 truncate text-meta text-muted-foreground">
          {detail}
        </span>
      )}
    </header>
  );
}

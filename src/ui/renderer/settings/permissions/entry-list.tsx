import { type ReactNode, useEffect, useRef } from 'react';
import { Button } from '../../kit/button.tsx';

interface EntryListProps {
  label: string;
  empty: string;
  children: readonly ReactNode[];
}

/** Things that the user can take back one by one. */
export function EntryList({ label, empty, children }: EntryListProps) {
  const list = useRef<HTMLDivElement>(null);
  const hadFocus = useRef(false);
  useEffect(() => {
    // Whoever took a row away by keyboard goes on here, not at the top of the window.
    if (hadFocus.current && document.activeElement === document.body) list.current?.focus({ preventScroll: true });
  });
  return (
    <div
      ref={list}
      tabIndex={-1}
      className="outline-none"
      onFocus={() => (hadFocus.current = true)}
      onBlur={({ relatedTarget, currentTarget }) => {
        if (relatedTarget && !currentTarget.contains(relatedTarget)) hadFocus.current = false;
      }}
    >
      {children.length === 0 ? (
        <p className="text-muted-foreground">{empty}</p>
      ) : (
        <ul aria-label={label} className="divide-y divide-border-subtle rounded-card border border-border">
          {children}
        </ul>
      )}
    </div>
  );
}

interface EntryRowProps {
  title: ReactNode;
  detail?: ReactNode;
  removeText: string;
  /** What exactly goes, for who does not see the row. */
  removeLabel: string;
  disabled: boolean;
  onRemove: () => void;
}

export function EntryRow({ title, detail, removeText, removeLabel, disabled, onRemove }: EntryRowProps) {
  return (
    <li className="flex items-center gap-3 py-1.5 pr-1.5 pl-3">
      <div className="min-w-0 flex-1">
        <div className="flex flex-wrap items-center gap-x-2 wrap-anywhere">{title}</div>
        {detail && <p className="text-meta text-muted-foreground wrap-anywhere">{detail}</p>}
      </div>
      <Button size="sm" variant="ghost" aria-label={removeLabel} disabled={disabled} onClick={onRemove}>
        {removeText}
      </Button>
    </li>
  );
}

/*
 * Shows options as a listbox that is worked by keyboard or pointer, with a search field once there
 * are enough of them. The query narrows the options, and the active row is looked up by value
 * among those left. Moving only changes the active row; Enter or a click reports a value through
 * onPick. The chosen value belongs to the parent and is marked with a check.
 */
import { type KeyboardEvent, type ReactNode, useId, useLayoutEffect, useRef, useState } from 'react';
import { cn } from '../../kit/class-names.ts';
import { Icon } from '../../kit/icon.tsx';

export interface PickOption {
  value: string;
  /** What the row says when it has no content of its own. */
  label: string;
  /** What a search looks at, if not the label. */
  searchText?: string;
  content?: ReactNode;
  /** Stands above the first option of each group. */
  group?: string;
}

interface PickListProps {
  label: string;
  /**
   * Values must be unique, since they serve as React keys and identify the active row. Options of
   * one group must stand together: the order A, A, B, A would print the heading A twice.
   */
  options: readonly PickOption[];
  value?: string | undefined;
  onPick: (value: string) => void;
  search: { placeholder: string; label?: string; noResults: string };
  autoFocus?: boolean;
  className?: string;
}

const SEARCHED_FROM = 8;

/**
 * Brings query and option text to one form before they are compared. NFKC folds variants such as
 * full-width letters, so ' ＧＰＴ ' becomes 'gpt'.
 */
export const searchable = (text: string): string => text.normalize('NFKC').toLowerCase().trim();

// Options to choose one from, narrowed by typing when there are many. The focus stays in one place; keys go through the rows.
export function PickList({ label, options, value, onPick, search, autoFocus = false, className }: PickListProps) {
  const id = useId();
  const list = useRef<HTMLDivElement>(null);
  const [query, setQuery] = useState('');
  // The value of the active row, not its index, so that the row stays active when its position
  // changes. It starts at the chosen value and does not follow later changes of that prop.
  const [wanted, setWanted] = useState(value);
  const wants = searchable(query);
  const shown = wants
    ? options.filter((option) => searchable(option.searchText ?? option.label).includes(wants))
    : options;
  // A wanted value that is unset or filtered out gives -1, which Math.max turns into the first
  // row.
  const active = Math.max(
    0,
    shown.findIndex((option) => option.value === wanted),
  );
  const idOf = (index: number) => `${id}-${index}`;
  // Counts all options, not the shown ones; otherwise the field would vanish while a query narrows
  // the list.
  const hasSearch = options.length >= SEARCHED_FROM;

  // Brings the chosen row into view before the first paint, so the list does not visibly jump.
  useLayoutEffect(() => {
    list.current?.querySelector('[data-active="true"]')?.scrollIntoView?.({ block: 'nearest' });
  }, []);

  const move = (to: number) => {
    // Wraps at both ends. With 5 rows, going up from 0 gives (-1 + 5) % 5 = 4, and going down from
    // 4 gives 5 % 5 = 0. An empty list would give NaN, so pressKey returns before calling this.
    const index = (to + shown.length) % shown.length;
    setWanted(shown[index]!.value);
    // Relies on the rows being the first children of the listbox, in the order of shown. Group
    // headings therefore sit inside the option elements.
    list.current?.children[index]?.scrollIntoView?.({ block: 'nearest' });
  };
  const pressKey = (event: KeyboardEvent) => {
    // While an input method is composing, Enter and the arrows belong to it and must not pick or
    // move.
    if (event.nativeEvent.isComposing || shown.length === 0) return;
    if (event.key === 'ArrowDown') move(active + 1);
    else if (event.key === 'ArrowUp') move(active - 1);
    else if (event.key === 'Enter' || (event.key === ' ' && !hasSearch)) onPick(shown[active]!.value);
    else return;
    // Reached only for handled keys: it keeps the arrows from moving the caret or scrolling, and
    // Enter from submitting a surrounding form. Space picks only without a search field, where it
    // is not needed for typing.
    event.preventDefault();
  };
  // Goes to whichever element takes the focus: the search field if there is one, else the listbox.
  // Screen readers learn the active row through aria-activedescendant, as the rows are not focused
  // themselves.
  const keys = {
    'aria-activedescendant': shown.length > 0 ? idOf(active) : undefined,
    autoFocus,
    onKeyDown: pressKey,
  };

  return (
    <div className={cn('flex min-h-0 flex-col', className)}>
      {hasSearch && (
        <label className="flex h-9 shrink-0 items-center gap-2 border-b border-border-subtle px-3">
          <Icon name="search" className="text-muted-foreground" />
          <input
            {...keys}
            role="combobox"
            aria-expanded="true"
            aria-controls={`${id}-list`}
            aria-label={search.label ?? label}
            autoComplete="off"
            spellCheck={false}
            placeholder={search.placeholder}
            value={query}
            onChange={(event) => {
              setQuery(event.target.value);
              // Drops the old active row, so the first match of the new query becomes active and
              // Enter picks it.
              setWanted(undefined);
            }}
            className="min-w-0 flex-1 bg-transparent outline-none"
          />
        </label>
      )}
      <div
        {...(!hasSearch && { ...keys, tabIndex: 0 })}
        ref={list}
        id={`${id}-list`}
        role="listbox"
        aria-label={label}
        className="focus-inside min-h-0 flex-1 overflow-y-auto rounded-control p-1"
      >
        {shown.map((option, index) => (
          <div
            key={option.value}
            id={idOf(index)}
            role="option"
            aria-selected={option.value === value}
            data-active={index === active}
            data-value={option.value}
            onPointerMove={() => setWanted(option.value)}
            onPointerDown={(event) => event.preventDefault()}
            onClick={() => onPick(option.value)}
          >
            {option.group && option.group !== shown[index - 1]?.group && (
              <div className="px-2 pt-2 pb-1 text-meta font-medium text-muted-foreground">{option.group}</div>
            )}
            <div
              className={cn(
                'flex min-h-8 items-center gap-2 rounded-control px-2 py-1',
                index === active && 'bg-accent',
              )}
            >
              <Icon name="check" className={cn(option.value !== value && 'invisible')} />
              <span className="min-w-0 flex-1">{option.content ?? option.label}</span>
            </div>
          </div>
        ))}
        {shown.length === 0 && <p className="px-2 py-3 text-muted-foreground">{search.noResults}</p>}
      </div>
    </div>
  );
}

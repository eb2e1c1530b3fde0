/*
 * Shows a search field above a grouped list of options that is worked by keyboard or pointer.
 * Typing asks the caller for new sections, so the caller decides what matches; this component only
 * leaves out the empty ones. The sections are flattened into one list, in which the arrow keys
 * move and from which the ids are made. The active option is derived on each render from the key
 * that was last wanted, so it cannot point at an option that is gone.
 */
import { type KeyboardEvent, type ReactNode, useId, useRef, useState } from 'react';
import { useI18n } from '../../i18n-provider.tsx';
import { cn } from '../../kit/class-names.ts';
import { Icon } from '../../kit/icon.tsx';
import { Kbd } from '../../kit/kbd.tsx';

export interface ComboboxOption {
  /**
   * Must be unique across all sections, since the active option is looked up by it in the
   * flattened list.
   */
  key: string;
  testId: string;
  label: string;
  icon: ReactNode;
  /**
   * The current choice, announced as selected. It is separate from the active option, which the
   * keys and the pointer move.
   */
  selected?: boolean;
  detail?: ReactNode;
  onPick: () => void;
}

export interface ComboboxSection {
  key: string;
  heading?: string;
  options: readonly ComboboxOption[];
}

interface ProjectComboboxProps {
  ariaLabel: string;
  placeholder: string;
  /**
   * Called on every render with the text as typed, neither trimmed nor lowercased.
   */
  sectionsFor: (query: string) => readonly ComboboxSection[];
  /**
   * Read only on mount; a later change of this prop has no effect.
   */
  initialActiveKey?: string | undefined;
  emptyText: string;
}

// A list that is narrowed by typing. The focus stays in the field; the arrow keys go through the list.
export function ProjectCombobox(props: ProjectComboboxProps) {
  const { ariaLabel, placeholder, sectionsFor, initialActiveKey, emptyText } = props;
  const { t } = useI18n();
  const id = useId();
  const list = useRef<HTMLDivElement>(null);
  const [query, setQuery] = useState('');
  const [wanted, setWanted] = useState(initialActiveKey);
  const sections = sectionsFor(query).filter(({ options }) => options.length > 0);
  const options = sections.flatMap((section) => section.options);
  // Falls back to the first option when nothing is wanted or the wanted one was filtered out;
  // undefined only when the list is empty.
  const active = options.find(({ key }) => key === wanted) ?? options[0];
  // Looks the option up by identity, so it works only with objects from this render's list.
  const idOf = (option: ComboboxOption) => `${id}-${options.indexOf(option)}`;

  const move = (step: number) => {
    // Wraps at both ends. With three options, down from the last gives 3 % 3 = 0, the first; up
    // from the first gives -1, which at() reads as the last.
    const next = options.at((options.indexOf(active!) + step) % options.length)!;
    setWanted(next.key);
    // An attribute selector, because ids from useId can hold characters that a # selector would
    // need escaped.
    list.current?.querySelector(`[id="${idOf(next)}"]`)?.scrollIntoView({ block: 'nearest' });
  };
  const pressKey = (event: KeyboardEvent) => {
    // While an input method is composing, Enter and the arrows belong to it, not to the list.
    if (event.nativeEvent.isComposing || !active) return;
    if (event.key === 'ArrowDown') move(1);
    else if (event.key === 'ArrowUp') move(-1);
    else if (event.key === 'Enter') active.onPick();
    else return;
    // Reached only for the three handled keys: the arrows then leave the text cursor alone, while
    // other keys, Escape among them, keep their usual effect.
    event.preventDefault();
  };

  return (
    <div className="flex max-h-[min(26rem,var(--radix-popover-content-available-height,26rem))] flex-col">
      <label className="flex h-9 shrink-0 items-center gap-2 border-b border-border-subtle px-3">
        <Icon name="search" className="text-muted-foreground" />
        <input
          role="combobox"
          aria-expanded="true"
          aria-controls={`${id}-list`}
          aria-activedescendant={active && idOf(active)}
          aria-label={ariaLabel}
          autoComplete="off"
          spellCheck={false}
          data-testid="project-combobox-search"
          placeholder={placeholder}
          value={query}
          onChange={(event) => {
            setQuery(event.target.value);
            // New text makes the first match active again, so Enter picks the top result.
            setWanted(undefined);
          }}
          onKeyDown={pressKey}
          className="min-w-0 flex-1 bg-transparent outline-none"
        />
      </label>
      <div
        ref={list}
        id={`${id}-list`}
        role="listbox"
        aria-label={ariaLabel}
        className="min-h-0 flex-1 overflow-y-auto p-1"
      >
        {sections.map(({ key, heading, options: own }) => (
          <div key={key} role="group" aria-label={heading}>
            {heading && (
              <div aria-hidden="true" className="px-2 pt-2 pb-1 text-meta font-medium text-muted-foreground">
                {heading}
              </div>
            )}
            {own.map((option) => (
              <Option
                {...option}
                key={option.key}
                id={idOf(option)}
                active={option === active}
                onPoint={() => setWanted(option.key)}
              />
            ))}
          </div>
        ))}
        {options.length === 0 && <p className="px-2 py-3 text-muted-foreground">{emptyText}</p>}
      </div>
      <div
        aria-hidden="true"
        className="flex h-8 shrink-0 items-center gap-3 border-t border-border-subtle px-3 text-tiny text-muted-foreground"
      >
        <KeyHint keys="↑↓" text={t('sidebar.menuKeyMove')} />
        <KeyHint keys="Enter" text={t('sidebar.menuKeyOpen')} />
        <KeyHint keys="Esc" text={t('sidebar.menuKeyClose')} />
      </div>
    </div>
  );
}

interface OptionProps extends ComboboxOption {
  id: string;
  active: boolean;
  onPoint: () => void;
}

/**
 * One row of the list. It never takes the focus: preventing the default of pointerdown leaves it
 * in the search field, so typing and the arrow keys go on working after a press. A pointer that
 * moves over the row makes it active, which means the highlight and Enter follow whichever of
 * pointer and keys was used last.
 */
function Option({ id, testId, label, icon, selected = false, detail, active, onPick, onPoint }: OptionProps) {
  return (
    <div
      id={id}
      role="option"
      aria-selected={selected}
      data-active={active ? 'true' : undefined}
      data-testid={testId}
      title={label}
      onPointerMove={onPoint}
      onPointerDown={(event) => event.preventDefault()}
      onClick={onPick}
      className={cn('flex min-h-8 items-center gap-2 rounded-control px-2', active && 'bg-accent')}
    >
      {icon}
      <span className="min-w-0 flex-1 truncate">{label}</span>
      {detail && <span className="flex shrink-0 items-center gap-1 text-meta text-muted-foreground">{detail}</span>}
    </div>
  );
}

/**
 * A key with its meaning for the footer, which is hidden from assistive technology as a whole.
 */
function KeyHint({ keys, text }: { keys: string; text: string }) {
  return (
    <span className="flex items-center gap-1">
      <Kbd>{keys}</Kbd>
      {text}
    </span>
  );
}

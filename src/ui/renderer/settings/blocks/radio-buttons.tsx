/*
 * Draws a group of buttons that behaves like native radio buttons, in one of three looks. The
 * parent holds the value; a click reports a different choice through onChange and the same one
 * through onRepeat. The group is one stop in the tab order, and arrow keys, Home and End move
 * within it. Those keys click the button they reach, so keyboard and pointer share one path.
 */
import { type CSSProperties, type KeyboardEvent, type ReactNode, useRef } from 'react';
import { cn } from '../../kit/class-names.ts';
import { Icon } from '../../kit/icon.tsx';

export interface RadioButton<Value> {
  value: Value;
  label: string;
  /** Drawn in place of the label. */
  content?: ReactNode;
  /** Says more below the label; for rows. */
  hint?: string;
  title?: string;
  disabled?: boolean;
  style?: CSSProperties;
}

interface RadioButtonsProps<Value> {
  label: string;
  options: readonly RadioButton<Value>[];
  value: Value | undefined;
  /**
   * Not called for the value that already holds.
   */
  onChange: (value: Value) => void;
  /** The choice that holds already was made once more. */
  onRepeat?: (value: Value) => void;
  disabled?: boolean;
  look?: keyof typeof looks;
}

/**
 * Any other key yields undefined, which pressKey takes as a key to leave alone.
 */
const STEPS: Readonly<Record<string, number>> = { ArrowRight: 1, ArrowDown: 1, ArrowLeft: -1, ArrowUp: -1 };

const segmentLook =
  'h-7 rounded-code px-2.5 text-ui text-muted-foreground transition-colors hover:bg-accent/60 aria-checked:bg-accent aria-checked:font-medium aria-checked:text-foreground';
const cardLook =
  'rounded-card border border-border p-1 hover:border-border-strong aria-checked:border-ring aria-checked:ring-1 aria-checked:ring-ring';

const rowLook =
  'flex w-full items-start gap-2 px-3 py-2 text-left hover:bg-accent/60 aria-checked:bg-accent first:rounded-t-card last:rounded-b-card';

/**
 * The keys of this table are the type of the look prop, so an entry added here is accepted there
 * at once.
 */
const looks = {
  segments: {
    group: 'flex w-fit max-w-full flex-wrap gap-1 rounded-control border border-border p-0.5',
    button: segmentLook,
  },
  cards: { group: 'grid grid-cols-2 gap-2 @min-[28rem]:grid-cols-3', button: cardLook },
  rows: { group: 'divide-y divide-border-subtle rounded-card border border-border', button: rowLook },
} as const;

/** A few choices, one of which holds. */
export function RadioButtons<Value extends string | number>(props: RadioButtonsProps<Value>) {
  const { label, options, value, onChange, onRepeat, disabled = false, look = 'segments' } = props;
  const group = useRef<HTMLDivElement>(null);
  const enabled = options.filter((option) => !option.disabled);
  // The one button that Tab can reach: the chosen one, or the first enabled one if nothing is
  // chosen or the chosen option is disabled. Without this fallback the group could not be entered
  // by keyboard.
  const reached = enabled.find((option) => option.value === value) ?? enabled[0];

  const pressKey = (event: KeyboardEvent) => {
    // Read from the DOM at the time of the key press, so disabled buttons are skipped and the
    // order is the one on screen.
    const buttons = [...group.current!.querySelectorAll<HTMLButtonElement>('button:not([disabled])')];
    const at = buttons.indexOf(event.target as HTMLButtonElement);
    const step = STEPS[event.key];
    // The remainder may be negative, which at() below counts from the end. With 3 buttons, left
    // from 0 gives -1, the last one, and right from 2 gives 3 % 3 = 0.
    const to =
      event.key === 'Home' ? 0 : event.key === 'End' ? buttons.length - 1 : step && (at + step) % buttons.length;
    // Leaves the event alone if it did not come from one of the enabled buttons or the key has no
    // meaning here.
    if (at < 0 || to === undefined) return;
    event.preventDefault();
    const button = buttons.at(to)!;
    button.focus();
    // Goes through onClick, so moving also chooses. With a single enabled button, an arrow key
    // lands on the same one and counts as a repeat if it is chosen.
    button.click();
  };

  return (
    <div ref={group} role="radiogroup" aria-label={label} onKeyDown={pressKey} className={looks[look].group}>
      {options.map((option) => (
        <button
          key={option.value}
          type="button"
          role="radio"
          aria-checked={option.value === value}
          tabIndex={option === reached ? 0 : -1}
          disabled={disabled || option.disabled}
          title={option.title}
          style={option.style}
          onClick={() => (option.value === value ? onRepeat : onChange)?.(option.value)}
          aria-label={option.content ? option.label : undefined}
          className={cn(looks[look].button, 'disabled:opacity-50')}
        >
          {option.content ??
            (look === 'rows' ? <RadioRow option={option} isChosen={option.value === value} /> : option.label)}
        </button>
      ))}
    </div>
  );
}

/**
 * The slot of the check mark keeps its width when empty, so that the labels of all rows line up.
 */
function RadioRow({ option: { label, hint }, isChosen }: { option: RadioButton<unknown>; isChosen: boolean }) {
  return (
    <>
      <span className="flex h-[1lh] w-4 shrink-0 items-center">{isChosen && <Icon name="check" />}</span>
      <span className="min-w-0">
        <span className="block font-medium">{label}</span>
        {hint && <span className="block text-meta text-muted-foreground text-pretty">{hint}</span>}
      </span>
    </>
  );
}

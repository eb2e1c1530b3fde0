import { type CSSProperties, type KeyboardEvent, type ReactNode, useRef } from 'react';
import { cn } from '../../kit/class-names.ts';

export interface RadioButton<Value> {
  value: Value;
  label: string;
  /** Drawn in place of the label. */
  content?: ReactNode;
  title?: string;
  disabled?: boolean;
  style?: CSSProperties;
}

interface RadioButtonsProps<Value> {
  label: string;
  options: readonly RadioButton<Value>[];
  value: Value | undefined;
  onChange: (value: Value) => void;
  disabled?: boolean;
  look?: 'segments' | 'cards';
}

const STEPS: Readonly<Record<string, number>> = { ArrowRight: 1, ArrowDown: 1, ArrowLeft: -1, ArrowUp: -1 };

const segmentLook =
  'h-7 rounded-code px-2.5 text-ui text-muted-foreground transition-colors hover:bg-accent/60 aria-checked:bg-accent aria-checked:font-medium aria-checked:text-foreground';
const cardLook =
  'rounded-card border border-border p-1 hover:border-border-strong aria-checked:border-ring aria-checked:ring-1 aria-checked:ring-ring';

/** A few choices side by side, one of which holds. */
export function RadioButtons<Value extends string | number>(props: RadioButtonsProps<Value>) {
  const { label, options, value, onChange, disabled = false, look = 'segments' } = props;
  const group = useRef<HTMLDivElement>(null);
  const enabled = options.filter((option) => !option.disabled);
  const reached = enabled.find((option) => option.value === value) ?? enabled[0];

  const pressKey = (event: KeyboardEvent) => {
    const buttons = [...group.current!.querySelectorAll<HTMLButtonElement>('button:not([disabled])')];
    const at = buttons.indexOf(event.target as HTMLButtonElement);
    const step = STEPS[event.key];
    const to =
      event.key === 'Home' ? 0 : event.key === 'End' ? buttons.length - 1 : step && (at + step) % buttons.length;
    if (at < 0 || to === undefined) return;
    event.preventDefault();
    const button = buttons.at(to)!;
    button.focus();
    button.click();
  };

  return (
    <div
      ref={group}
      role="radiogroup"
      aria-label={label}
      onKeyDown={pressKey}
      className={
        look === 'cards'
          ? 'grid grid-cols-2 gap-2 @min-[28rem]:grid-cols-3'
          : 'flex w-fit max-w-full flex-wrap gap-1 rounded-control border border-border p-0.5'
      }
    >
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
          onClick={() => option.value !== value && onChange(option.value)}
          aria-label={option.content ? option.label : undefined}
          className={cn(look === 'cards' ? cardLook : segmentLook, 'disabled:opacity-50')}
        >
          {option.content ?? option.label}
        </button>
      ))}
    </div>
  );
}

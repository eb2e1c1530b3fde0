/*
 * Shows a number between a minus and a plus button and offers the value one step away on either
 * side. It keeps no number of its own: a press hands the next one to onChange, and the display
 * moves when the parent passes it back as value.
 */
import { useId } from 'react';
import { Button } from '../../kit/button.tsx';
import { SettingRow } from '../blocks/setting-row.tsx';

interface StepperProps {
  label: string;
  value: number;
  /**
   * A step finer than 0.1 is lost to the rounding: 1.2 + 0.01 gives 1.2 again.
   */
  step: number;
  format: (value: number) => string;
  isValid: (value: number) => boolean;
  onChange: (value: number) => void;
}

/** 1.2 and 0.1 make 1.3 here, not 1.3000000000000003. */
const rounded = (value: number): number => Math.round(value * 10) / 10;

export function Stepper({ label, value, step, format, isValid, onChange }: StepperProps) {
  const id = useId();
  // The target is worked out before the press, so a button is disabled when its own target would
  // be invalid.
  const button = (sign: '−' | '+', next: number) => (
    <Button
      variant="outline"
      className="size-8! px-0!"
      aria-label={`${label} ${sign}`}
      aria-describedby={id}
      disabled={!isValid(next)}
      onClick={() => onChange(next)}
    >
      {sign}
    </Button>
  );
  return (
    <SettingRow label={label}>
      <div className="flex items-center gap-1">
        {button('−', rounded(value - step))}
        <output id={id} className="w-12 text-center tabular-nums">
          {format(value)}
        </output>
        {button('+', rounded(value + step))}
      </div>
    </SettingRow>
  );
}

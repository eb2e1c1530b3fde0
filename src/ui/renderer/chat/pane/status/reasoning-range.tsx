/*
 * Shows a thinking level in two ways: a tinted icon, and a slider with a clickable label for each
 * step. Both only display the level they are given; a move of the slider or a click on a label
 * hands the index to apply, and the display follows when the props change.
 */
import { cn } from '../../../kit/class-names.ts';
import { Icon } from '../../../kit/icon.tsx';

/**
 * Indexed by level. Higher levels share the last tone: level 6 is cut to index 4.
 */
const TONES = ['text-muted-foreground', 'text-foreground/60', 'text-foreground/75', 'text-foreground', 'text-warning'];

/** Thinking deepens the colour of the bulb; without any it is an outline. */
export function ReasoningGauge({ level }: { level: number }) {
  return (
    <Icon
      name="sparkles"
      data-testid="iab-reasoning-gauge"
      data-level={level}
      fill={level > 0 ? 'currentColor' : 'none'}
      className={cn('size-3.5!', TONES[Math.min(level, TONES.length - 1)])}
    />
  );
}

interface ReasoningRangeProps {
  level: number;
  /**
   * Index 0 stands for off. The texts also serve as React keys, so they must differ from one
   * another.
   */
  levelLabels: readonly string[];
  currentLabel: string;
  /**
   * When true, level is only the closest step, so no label is highlighted and the current one is
   * written above the slider.
   */
  custom: boolean;
  apply: (index: number) => void;
  label: string;
}

/**
 * With a single label the slider would run from 0 to 0, so it is disabled.
 */
export function ReasoningRange({ level, levelLabels, currentLabel, custom, apply, label }: ReasoningRangeProps) {
  return (
    <div className="flex flex-col gap-1">
      {custom && <span className="text-meta">{currentLabel}</span>}
      <input
        type="range"
        data-testid="reasoning-range"
        aria-label={`${label}: ${currentLabel}`}
        aria-valuetext={currentLabel}
        min={0}
        max={levelLabels.length - 1}
        step={1}
        value={level}
        disabled={levelLabels.length === 1}
        onChange={(event) => apply(Number(event.target.value))}
        className="w-full accent-primary"
      />
      <span className="flex justify-between gap-1">
        {levelLabels.map((text, index) => (
          <button
            key={text}
            type="button"
            onClick={() => apply(index)}
            className={cn(
              'min-h-6 rounded-control px-1 text-meta hover:bg-accent/60',
              index === level && !custom ? 'font-medium text-foreground' : 'text-muted-foreground',
            )}
          >
            {text}
          </button>
        ))}
      </span>
    </div>
  );
}

/*
 * Draws two to five overlapping squares, stepped up and to the right, with the attachment icon on
 * the front one.
 */
import { Icon } from '../../../kit/icon.tsx';

const backgrounds = ['bg-secondary', 'bg-muted', 'bg-accent'];

/** Some cards on a pile, for several attachments in the room of one. */
export function ChipStack({ layers }: { layers: number }) {
  // One layer still gives 2 cards, and nine give 5. At 5 the last card is shifted by 2 * 4 = 8px,
  // so its 40px just fill the 48px box.
  const count = Math.min(5, Math.max(2, layers));
  return (
    <span data-testid="chip-stack" data-layers={count} className="relative inline-block size-[48px] shrink-0">
      {Array.from({ length: count }, (_, card) => (
        <span
          key={card}
          className={`absolute flex size-[40px] items-center justify-center rounded-control border border-border ${backgrounds[card % backgrounds.length]}`}
          style={{ left: 2 * card, top: 2 * (count - 1 - card) }}
        >
          {card === count - 1 && <Icon name="attach" className="text-muted-foreground" />}
        </span>
      ))}
    </span>
  );
}

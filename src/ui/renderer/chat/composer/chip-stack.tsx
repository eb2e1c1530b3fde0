// One card for each attachment, up to five, so that a folded list still shows how many there are.
import { Icon } from '../../kit/icon.tsx';

const SHADES = ['chart-1', 'chart-2', 'chart-3', 'chart-4'];

export function ChipStack({ layers }: { layers: number }) {
  // Kept between 2 and 5: one attachment still looks like a stack, and eight show five cards.
  const count = Math.min(5, Math.max(2, layers));
  return (
    <span data-testid="chip-stack" data-layers={count} aria-hidden="true" className="relative block size-12 shrink-0">
      {Array.from({ length: count }, (_, at) => {
        const shade = `hsl(var(--${SHADES[at % SHADES.length]}) / 0.35)`;
        // The last card lies on top and carries the icon instead of a shade. Each card sits 2
        // pixels further right and higher: with three, left and top are 0 and 4, 2 and 2, 4 and 0.
        const isTop = at === count - 1;
        return (
          <span
            key={at}
            className="absolute flex size-10 items-center justify-center rounded-control border border-border-strong bg-card text-muted-foreground"
            style={{
              left: 2 * at,
              top: 2 * (count - 1 - at),
              ...(!isTop && { backgroundImage: `linear-gradient(${shade}, ${shade})` }),
            }}
          >
            {isTop && <Icon name="attach" />}
          </span>
        );
      })}
    </span>
  );
}

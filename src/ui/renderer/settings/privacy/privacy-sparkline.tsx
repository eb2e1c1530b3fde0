/*
 * Draws counts by day as a small SVG line, with a dot for each day that tells its count.
 */
import { useI18n } from '../../i18n-provider.tsx';

const WIDTH = 240;
const HEIGHT = 40;

/** A count for each day, by the name of the day. */
export function PrivacySparkline({ counts }: { counts: Readonly<Record<string, number>> }) {
  const { t } = useI18n();
  const days = Object.keys(counts).toSorted((a, b) => (a < b ? -1 : 1));
  // A single day would divide by zero in `x` below.
  if (days.length < 2) return <p className="text-muted-foreground">{t('privacyTab.sparklineInsufficientData')}</p>;
  // The floor of 1 keeps the division sound when the counts are all 0.
  const max = Math.max(1, ...Object.values(counts));
  // Counts of 0, 5 and 10 give x of 0, 120 and 240, and y of 40, 22 and 4.
  const points = days.map((day, index) => ({
    day,
    x: (index * WIDTH) / (days.length - 1),
    y: HEIGHT - ((counts[day] ?? 0) / max) * 36,
  }));
  return (
    <svg
      role="img"
      aria-label={t('privacyTab.statsTitle')}
      width={WIDTH}
      height={HEIGHT}
      viewBox={`0 0 ${WIDTH} ${HEIGHT}`}
      className="overflow-visible text-chart-1"
    >
      <polyline
        fill="none"
        stroke="currentColor"
        strokeWidth={1.5}
        points={points.map(({ x, y }) => `${x},${y}`).join(' ')}
      />
      {points.map(({ day, x, y }) => (
        <circle key={day} cx={x} cy={y} r={2.5} fill="currentColor">
          <title>{`${day}: ${counts[day] ?? 0}`}</title>
        </circle>
      ))}
    </svg>
  );
}

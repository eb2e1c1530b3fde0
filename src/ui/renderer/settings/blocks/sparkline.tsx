/*
 * Draws numbers as a small line chart in SVG, or a short text if there are none.
 */
import { useI18n } from '../../i18n-provider.tsx';

interface SparklineProps {
  points: readonly number[];
  label: string;
  width?: number;
  height?: number;
}

export function sparklinePath(points: readonly number[], width: number, height: number): string {
  // At least 1, so that a series of zeros does not divide by zero and lies flat at the bottom.
  const max = Math.max(1, ...points);
  return points
    .map((value, index) => {
      // A single point would divide by zero.
      const x = points.length === 1 ? 0 : (index * width) / (points.length - 1);
      // SVG counts y downwards. A margin of 2 at both ends keeps the stroke from being cut: with
      // height 48 the maximum lands at 2, half of it at 24 and zero at 46.
      const y = height - (value / max) * (height - 4) - 2;
      return `${index === 0 ? 'M' : 'L'}${x.toFixed(1)} ${y.toFixed(1)}`;
    })
    .join(' ');
}

export function Sparkline({ points, label, width = 260, height = 48 }: SparklineProps) {
  const { t } = useI18n();
  if (points.length === 0) return <p className="text-muted-foreground">{t('sparkline.noData')}</p>;
  return (
    <svg role="img" aria-label={label} width={width} height={height} className="text-chart-1">
      <path d={sparklinePath(points, width, height)} fill="none" stroke="currentColor" strokeWidth={1.5} />
    </svg>
  );
}

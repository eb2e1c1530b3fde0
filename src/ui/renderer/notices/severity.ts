import type { IconName } from '../kit/icon.tsx';
import type { NoticeSeverity } from './notice.ts';

// How each severity looks, wherever a notice is drawn. The classes are written out, since the stylesheet is made from them.
export const severityIcons: Readonly<Record<NoticeSeverity, IconName>> = {
  info: 'info',
  success: 'done',
  warning: 'warning',
  error: 'alert',
};

export const severityText: Readonly<Record<NoticeSeverity, string>> = {
  info: 'text-info',
  success: 'text-success',
  warning: 'text-warning',
  error: 'text-destructive',
};

export const severityDot: Readonly<Record<NoticeSeverity, string>> = {
  info: 'bg-info',
  success: 'bg-success',
  warning: 'bg-warning',
  error: 'bg-destructive',
};

export const severityWash: Readonly<Record<NoticeSeverity, string>> = {
  info: 'border-info/25 bg-info/8',
  success: 'border-success/25 bg-success/8',
  warning: 'border-warning/25 bg-warning/8',
  error: 'border-destructive/25 bg-destructive/8',
};

/*
 * Renders a small translated badge that marks something as the default.
 */
import { useI18n } from '../../i18n-provider.tsx';

export function DefaultBadge() {
  const { t } = useI18n();
  return (
    <span className="shrink-0 rounded-code border border-border px-1 text-tiny font-normal text-muted-foreground">
      {t('sidebar.defaultBadge')}
    </span>
  );
}

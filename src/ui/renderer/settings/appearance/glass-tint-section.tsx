/*
 * Draws the slider for the glass tint and separates trying from saving. Each move goes to the
 * theme at once, so the window shows it, and the settings are written when the pointer, the key or
 * the focus lets go. The slider is left out where the document has no mark for glass, and is
 * disabled where glass is off or the system asks for less transparency.
 */
import { useId, useState, useSyncExternalStore } from 'react';
import { DEFAULT_GLASS_TINT, GLASS_TINT_MAX, GLASS_TINT_MIN } from '../../../../shared/appearance.ts';
import { useI18n } from '../../i18n-provider.tsx';
import { useWindowService } from '../../shell/window-services.ts';
import { SettingsSection } from '../blocks/section.tsx';
import { useAppearance } from './use-appearance.ts';

const transparencyQuery = () => matchMedia('(prefers-reduced-transparency: reduce)');
const watchTransparency = (listener: () => void) => {
  const query = transparencyQuery();
  query.addEventListener('change', listener);
  return () => query.removeEventListener('change', listener);
};

/** How much of what lies behind the window shines through, where the system can do that. */
export function GlassTintSection() {
  const { t } = useI18n();
  const id = useId();
  const theme = useWindowService('theme');
  const { appearance, save } = useAppearance();
  // The position not yet saved. Undefined means that the saved tint is shown.
  const [moved, setMoved] = useState<number>();
  const isReduced = useSyncExternalStore(watchTransparency, () => transparencyQuery().matches);
  const { dataset } = document.documentElement;
  // Stands after the hooks, which React needs in the same order at every drawing. The marks count
  // by being present, so an empty text is a yes.
  if (dataset.glassCapable === undefined) return null;
  const enabled = dataset.glass !== undefined && !isReduced;
  const tint = moved ?? appearance.glassTint ?? DEFAULT_GLASS_TINT;

  const keep = () => {
    // Several events can end one movement, and some come without any, such as a blur after tabbing
    // through.
    if (moved === undefined) return;
    // The moved value is held until the save has ended, or the slider would jump back to the old
    // tint meanwhile.
    void save({ glassTint: moved }).finally(() => setMoved(undefined));
  };
  return (
    <SettingsSection title={t('appearanceTab.glassTintLabel')}>
      <div className="flex items-center gap-3">
        <input
          type="range"
          className="min-w-0 flex-1 accent-primary disabled:opacity-50"
          aria-label={t('appearanceTab.glassTintLabel')}
          aria-describedby={id}
          disabled={!enabled}
          min={GLASS_TINT_MIN}
          max={GLASS_TINT_MAX}
          value={tint}
          onChange={(event) => {
            const glassTint = Number(event.target.value);
            setMoved(glassTint);
            // Passes the whole appearance with only the tint changed, because the theme takes a
            // full one.
            theme.setAppearance({ ...appearance, glassTint });
          }}
          onPointerUp={keep}
          onPointerCancel={keep}
          onLostPointerCapture={keep}
          onKeyUp={keep}
          onBlur={keep}
        />
        <output className="w-12 text-right tabular-nums">{tint}%</output>
      </div>
      <div className="flex justify-between gap-2 text-meta text-muted-foreground">
        <span>{t('appearanceTab.glassTintMin')}</span>
        <span>{t('appearanceTab.glassTintMax')}</span>
      </div>
      <p id={id} className="text-meta text-muted-foreground">
        {t(enabled ? 'appearanceTab.glassTintHint' : 'appearanceTab.glassTintReducedHint')}
      </p>
    </SettingsSection>
  );
}

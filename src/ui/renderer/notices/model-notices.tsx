/*
 * Two banners about the model that answers the chat: one for a provider or model that is gone,
 * which cannot be dismissed, and one for a model that is deprecated, which can. Each builds its
 * texts first, offers them to useNoticeBanner as memoized content and only then decides whether to
 * render. Content that is undefined withdraws the offer.
 */
import { useMemo, useState } from 'react';
import { useI18n } from '../i18n-provider.tsx';
import { Banner, BannerText } from './banner.tsx';
import { useNoticeBanner } from './use-notice-banner.ts';

/** The id of a provider that is no longer served, or a model that its provider no longer lists. */
export type RetiredProvider = string | { model: string; reason: string };

export interface RetiredProviderNoticeProps {
  retiredProvider: RetiredProvider | undefined;
  onChooseProvider: () => void;
}

export function RetiredProviderNotice({ retiredProvider, onChooseProvider }: RetiredProviderNoticeProps) {
  const { t } = useI18n();
  // An object means a model, a string a provider id. For undefined this is false too, so the
  // provider texts are built but not shown.
  const isModel = typeof retiredProvider === 'object';
  const model = isModel ? retiredProvider.model : '';
  const title = isModel ? t('app.retiredModelNoticeTitle', { model }) : t('app.retiredProviderNoticeTitle');
  const body = t(isModel ? 'app.retiredModelNoticeBodyUnlisted' : 'app.retiredProviderNoticeBody');
  const label = t(isModel ? 'app.retiredModelNoticeAction' : 'app.retiredProviderNoticeAction');
  const isShown = retiredProvider !== undefined;
  // Depends on the finished strings and not on retiredProvider, so a new object that names the
  // same model does not make new content.
  const content = useMemo(
    () =>
      isShown
        ? { severity: 'warning' as const, message: `${title} ${body}`, actions: [{ label, run: onChooseProvider }] }
        : undefined,
    [isShown, title, body, label, onChooseProvider],
  );
  // One fixed id for both kinds, so a retired model takes over the record of a retired provider.
  const announced = useNoticeBanner('banner:retired-provider', content);
  if (!isShown) return null;
  return (
    <Banner
      severity="warning"
      role={announced ? undefined : 'alert'}
      data-testid="retired-provider-notice"
      {...(isModel
        ? { 'data-retired-model': model, 'data-retired-reason': retiredProvider.reason }
        : { 'data-retired-provider': retiredProvider })}
      actions={[{ key: 'choose', label, testId: 'retired-provider-notice-action', onClick: onChooseProvider }]}
    >
      <BannerText title={title} body={body} />
    </Banner>
  );
}

export interface DeprecatedModelNoticeProps {
  model: string | undefined;
  onChooseModel: () => void;
}

export function DeprecatedModelNotice({ model, onChooseModel }: DeprecatedModelNoticeProps) {
  const { t } = useI18n();
  // Remembers which model was dismissed and not merely that one was: after "old-1" is closed,
  // "old-2" still shows. It is local state, so a new mount starts without it.
  const [dismissed, setDismissed] = useState<string>();
  const isShown = model !== undefined && model !== dismissed;
  // Runs even while there is no model, since the hooks below may not be skipped; the empty name is
  // then never rendered.
  const title = t('app.deprecatedModelNoticeTitle', { model: model ?? '' });
  const body = t('app.deprecatedModelNoticeBody');
  const label = t('app.retiredModelNoticeAction');
  const content = useMemo(
    () =>
      isShown
        ? { severity: 'info' as const, message: `${title} ${body}`, actions: [{ label, run: onChooseModel }] }
        : undefined,
    [isShown, title, body, label, onChooseModel],
  );
  // The model is part of the id, so each deprecated model has its own record.
  const announced = useNoticeBanner(`banner:deprecated-model:${model}`, content);
  if (!isShown) return null;
  return (
    <Banner
      severity="info"
      role={announced ? undefined : 'status'}
      data-testid="deprecated-model-notice"
      data-deprecated-model={model}
      actions={[{ key: 'choose', label, testId: 'deprecated-model-notice-action', onClick: onChooseModel }]}
      dismiss={{
        label: t('app.deprecatedModelNoticeDismiss'),
        testId: 'deprecated-model-notice-dismiss',
        // Makes isShown false in the next render, which hides the banner and also turns its
        // content undefined.
        onClick: () => setDismissed(model),
      }}
    >
      <BannerText title={title} body={body} />
    </Banner>
  );
}

/*
 * Renders the outcome of the proxy settings as text: the routes in order, where they come from,
 * entries that were skipped and a refusal if there is one. It loads nothing itself; the parent
 * passes the diagnostic, and undefined means that it is still loading.
 */
import type { UpstreamProxyDiagnostic, UpstreamProxyRoute } from '../../../../contract/types/permissions.ts';
import type { Translate } from '../../../../i18n/runtime.ts';
import { useI18n } from '../../i18n-provider.tsx';
import { warningNotice, NoticeLine } from './use-action.tsx';

/** What the settings lead to, for one address that stands for all. */
export function UpstreamProxyEffectiveRoute({ diagnostic }: { diagnostic: UpstreamProxyDiagnostic | undefined }) {
  const { t } = useI18n();
  // The defaults let the markup below run without a diagnostic: the heading has an address to
  // name, and the empty lists hide their paragraphs.
  const { url = 'https://example.com/', routes = [], skipped = [], source, envVar = '', refusal } = diagnostic ?? {};
  return (
    <div className="flex flex-col gap-1">
      <h4 className="font-medium">{t('upstreamProxySettings.effectiveHeading', { url })}</h4>
      {!diagnostic && <p className="text-muted-foreground">{t('upstreamProxySettings.effectiveLoading')}</p>}
      {routes.length > 0 && <p className="wrap-anywhere">{routes.map((route) => routeText(route, t)).join('; ')}</p>}
      {source && (
        <p className="text-meta text-muted-foreground">{t(`upstreamProxySettings.source.${source}`, { envVar })}</p>
      )}
      {skipped.length > 0 && (
        <p className="text-meta text-muted-foreground wrap-anywhere">
          {t('upstreamProxySettings.skipped', { entries: skipped.join(', ') })}
        </p>
      )}
      <NoticeLine
        notice={refusal ? warningNotice(t('upstreamProxySettings.refusal', { reason: refusal })) : undefined}
      />
    </div>
  );
}

/**
 * A direct route needs no endpoint. Other kinds than https share the plain proxy text, and
 * credentials only wrap the finished text in a remark, without revealing them.
 */
function routeText({ kind, endpoint = '', credentials }: UpstreamProxyRoute, t: Translate): string {
  if (kind === 'direct') return t('upstreamProxySettings.routeDirect');
  const key = kind === 'https' ? 'upstreamProxySettings.routeHttpsProxy' : 'upstreamProxySettings.routeProxy';
  const route = t(key, { endpoint });
  return credentials ? t('upstreamProxySettings.routeCredentials', { route }) : route;
}

/*
 * Turns the result of a page-rendering tool into a card whose button opens the page in a window of
 * its own. The result is parsed into a page, the card keeps the state of the opening, and openPage
 * sends the page with the current theme values to the host. Opening by button and opening by
 * itself share that function, and its outcome becomes the state of the card.
 */
import { useEffect, useState } from 'react';
import type { Translate } from '../../../../../i18n/runtime.ts';
import { THEME_SURFACE_NAMES, THEME_TOKEN_NAMES } from '../../../../../shared/appearance/resolve-theme.ts';
import { errorMessageOf } from '../../../../../shared/error-message.ts';
import { useI18n } from '../../../i18n-provider.tsx';
import { Button } from '../../../kit/button.tsx';
import { Icon } from '../../../kit/icon.tsx';
import { Spinner } from '../../../kit/spinner.tsx';
import { type QorApi, requireQorApi } from '../../../qor-api.ts';
import { parseRecord } from '../changes/file-edit.ts';

export interface HtmlPage {
  html: string;
  title?: string;
  height: number;
  warnings: readonly string[];
}

/**
 * Only the kind and the html decide whether there is a page. Other fields of a wrong type are
 * dropped or replaced: no title, height 0, and only those warnings that are strings.
 */
export function htmlPageOf(result: string | undefined): HtmlPage | undefined {
  const record = parseRecord(result);
  if (record?.kind !== 'qor.render_html' || typeof record.html !== 'string') return undefined;
  const { html, title, height, warnings } = record;
  return {
    html,
    ...(typeof title === 'string' && { title }),
    height: typeof height === 'number' ? height : 0,
    warnings: Array.isArray(warnings) ? warnings.filter((warning) => typeof warning === 'string') : [],
  };
}

/**
 * A rough test on the text, not a parse. It looks for a script tag, something like an onclick=
 * attribute, or a javascript: address, so plain words such as "once = 5" count as well.
 */
export const needsScripts = (html: string): boolean => /<script\b|on[a-z]+\s*=|javascript:/i.test(html);

const MIN_WINDOW_HEIGHT = 420;
const WINDOW_FRAME_HEIGHT = 140;

/** A page opens by itself once, right after the agent made it, and never again because it is drawn anew. */
const openedByThemselves = new Set<string>();

export interface HtmlPreviewCardProps {
  payload: HtmlPage;
  allowScripts?: boolean;
  requiresScripts?: boolean;
  autoOpen?: boolean;
  autoOpenKey?: string;
}

type State = { kind: 'idle' | 'opening' | 'opened' } | { kind: 'error'; error: string };

export function HtmlPreviewCard(props: HtmlPreviewCardProps) {
  const { payload, allowScripts = false, requiresScripts = false, autoOpen = false } = props;
  const { title, warnings } = payload;
  // A page titled Report with height 600 and no scripts gets the key "Report:600:false". Pages
  // with the same key count as one for opening by itself, so a caller that must tell them apart
  // passes its own key.
  const { autoOpenKey = `${title ?? ''}:${payload.height}:${allowScripts}` } = props;
  const { t } = useI18n();
  const [state, setState] = useState<State>({ kind: 'idle' });

  const open = async () => {
    // Disables the button until the host has answered.
    setState({ kind: 'opening' });
    setState(await openPage(payload, { allowScripts, requiresScripts }, t));
  };

  useEffect(() => {
    if (!autoOpen || openedByThemselves.has(autoOpenKey)) return;
    // Noted before the call and not after it, so that the effect running again in the meantime,
    // for example with a new payload object, does not open a second window. A failed attempt is
    // not repeated; the button remains for that.
    openedByThemselves.add(autoOpenKey);
    void openPage(payload, { allowScripts, requiresScripts }, t).then(setState);
  }, [autoOpen, autoOpenKey, payload, allowScripts, requiresScripts, t]);

  // The hint for an opened window goes before the one about scripts. After an error the usual hint
  // stays and the message is added to it.
  const hint =
    state.kind === 'opened'
      ? t('htmlPreview.windowOpened')
      : requiresScripts
        ? t('htmlPreview.scriptSettingHint')
        : t('htmlPreview.htmlResultHint');
  return (
    <section className="flex flex-wrap items-center gap-3 rounded-card border border-border bg-card px-3 py-2 text-ui">
      <Icon name="code" className="text-muted-foreground" />
      <div className="min-w-0 flex-[1_1_14rem]">
        <p className="flex flex-wrap items-baseline gap-x-2">
          <span className="truncate font-medium">{title ?? t('htmlPreview.previewTitle')}</span>
          <span className="text-meta text-muted-foreground">
            {t('htmlPreview.separateWindow')} ·{' '}
            {requiresScripts ? t('htmlPreview.jsWindowSetting') : t('htmlPreview.noJs')}
          </span>
        </p>
        <p className="text-meta text-muted-foreground">
          {hint} {state.kind === 'error' && <span className="text-destructive">{state.error}</span>}
        </p>
        {warnings.length > 0 && (
          <p className="text-meta text-muted-foreground">
            {t('htmlPreview.sanitizedPrefix')} {warnings.join(', ')}
          </p>
        )}
      </div>
      <Button size="sm" variant="outline" disabled={state.kind === 'opening'} onClick={() => void open()}>
        {state.kind === 'opening' && <Spinner size={12} />}
        {state.kind === 'opened' ? t('htmlPreview.reopenButton') : t('htmlPreview.openButton')}
      </Button>
    </section>
  );
}

async function openPage(
  { html, title, height, warnings }: HtmlPage,
  scripts: Pick<HtmlPreviewCardProps, 'allowScripts' | 'requiresScripts'>,
  t: Translate,
): Promise<State> {
  // Typed as partial because the host may not offer windows; that ends in an error on the card.
  // The new name keeps the global window from being shadowed.
  const { window: windows } = requireQorApi() as Partial<QorApi>;
  if (!windows?.openHtmlPreview) return { kind: 'error', error: t('htmlPreview.apiNotReady') };
  try {
    // The height gets 140 added for the frame and is never below 420: a page of 200 would come to
    // 340 and gets 420, one of 600 gets 740.
    const answer = await windows.openHtmlPreview({
      html,
      title: title ?? t('htmlPreview.defaultTitle'),
      height: Math.max(MIN_WINDOW_HEIGHT, height + WINDOW_FRAME_HEIGHT),
      ...scripts,
      warnings: [...warnings],
      themeTokens: currentThemeTokens(),
    });
    return answer.ok ? { kind: 'opened' } : { kind: 'error', error: answer.error };
  } catch (error) {
    // A call that throws ends in the same error state as an answer that is not ok, so the card
    // shows both alike.
    return { kind: 'error', error: errorMessageOf(error) };
  }
}

/**
 * Reads the values that hold at this moment, so a later change of theme is not part of the result.
 * A property that is not set gives an empty string, and each name still has its entry.
 */
export function currentThemeTokens(): Record<string, string> {
  const style = getComputedStyle(document.documentElement);
  const names = [...THEME_TOKEN_NAMES, ...THEME_SURFACE_NAMES];
  return Object.fromEntries(names.map((name) => [name, style.getPropertyValue(`--${name}`).trim()]));
}

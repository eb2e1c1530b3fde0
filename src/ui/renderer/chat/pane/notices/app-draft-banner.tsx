/*
 * Shows a text proposed by an app, with one button to dismiss it and one to put it in place of the
 * draft. It changes nothing itself: PaneBands connects the buttons to the dismiss and take
 * functions of the app drafts.
 */
import { useI18n } from '../../../i18n-provider.tsx';
import { Button } from '../../../kit/button.tsx';
import { Band } from './band.tsx';

interface AppDraftBannerProps {
  appName: string;
  text: string;
  onReplace: () => void;
  onDismiss: () => void;
}

/** What an app proposes to say never takes the place of the user's own words by itself. */
export function AppDraftBanner({ appName, text, onReplace, onDismiss }: AppDraftBannerProps) {
  const { t } = useI18n();
  // The preview keeps line breaks but stops after three lines. With aria-atomic a screen reader
  // reads the whole band after a change.
  return (
    <Band
      tone="info"
      icon="message"
      aria-live="polite"
      aria-atomic="true"
      data-testid="app-draft-banner"
      actions={
        <span className="flex gap-2">
          <Button size="sm" variant="ghost" onClick={onDismiss}>
            {t('app.dismissAppDraft')}
          </Button>
          <Button size="sm" variant="outline" onClick={onReplace}>
            {t('app.replaceAppDraft')}
          </Button>
        </span>
      }
    >
      <p className="font-medium">{t('app.replaceAppDraftTitle', { appName })}</p>
      <p className="line-clamp-3 wrap-anywhere whitespace-pre-line text-muted-foreground">{text}</p>
    </Band>
  );
}

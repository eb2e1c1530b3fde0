/*
 * Renders a transparent button over the slot of a page that the main process draws. While that
 * page is visible, the button carries its tab, contents id and epoch as JSON in an attribute, and
 * focus on the button is passed on as a request to focus the page.
 */
import {
  BROWSER_NATIVE_PAGE_ATTRIBUTE,
  type BrowserNativeSurfaceState,
} from '../../../../shared/browser-native-surface.ts';
import { useI18n } from '../../i18n-provider.tsx';
import { useWindowService } from '../../shell/window-services.ts';
import { requestNativeSurface } from './native-browser-surfaces.ts';

/** Lies where the main process shows a page: the bridge hands the pointer on from here, and the focus goes there. */
export function NativeSurfaceHole({ surface }: { surface: BrowserNativeSurfaceState }) {
  const { t } = useI18n();
  const api = useWindowService('api');
  const { tabId, webContentsId, epoch, visible } = surface;
  // A hidden page yields an empty object, so the spread leaves the attribute off entirely.
  const identity = visible ? { [BROWSER_NATIVE_PAGE_ATTRIBUTE]: JSON.stringify({ tabId, webContentsId, epoch }) } : {};
  return (
    <button
      type="button"
      aria-label={t('browserWorkspace.title')}
      data-testid="chat-side-panel-browser-native"
      data-tab-id={tabId}
      className={`size-full bg-transparent outline-none ${visible ? '' : 'invisible'}`}
      onFocus={() => void requestNativeSurface(api.browserTabs, { action: 'focus', tabId, webContentsId })}
      {...identity}
    />
  );
}

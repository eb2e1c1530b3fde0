import { CHANNELS } from '../../contract/channels.ts';
import { isAppPageUrl } from '../../contract/app-pages.ts';
import { UNAUTHORIZED_FRAME_RESULT } from '../../contract/ipc-result.ts';
import type { GlassState, InitialAppearanceResponse } from '../../contract/types/settings.ts';
import type { Messages, Sender } from '../../desktop/types.ts';
import { createLogger } from '../logging/logger.ts';
import { appWindowOf } from './app-windows.ts';
import { currentAppearance } from './current-appearance.ts';
import { isSplashUrl } from './splash.ts';

const log = createLogger('window');

// The browser offers no window material on any system.
const GLASS: GlassState = 'unsupported';

/** Every page of ours asks this before its first paint and waits for the answer, the splash too. */
export function registerInitialAppearanceHandler(messages: Pick<Messages, 'handleSync'>): void {
  messages.handleSync(CHANNELS.settings.initialAppearance, ({ contents, frame }: Sender): InitialAppearanceResponse => {
    const isOurs = frame.isMain && (isAppPageUrl(frame.url) || isSplashUrl(frame.url));
    if (!isOurs || !appWindowOf(contents.id)) return UNAUTHORIZED_FRAME_RESULT;
    try {
      return { ok: true, appearance: currentAppearance(), glass: GLASS };
    } catch (error) {
      log.warn({ err: error }, 'Could not read current appearance');
      return { ok: false, error: 'appearance-unavailable' };
    }
  });
}

/*
 * Answers the two menu requests of a page, one with fixed commands and one with items of the
 * page's own. Both run the same way: the request is parsed, refused with an error code if that
 * yields nothing, and otherwise handed to `popUp`. The click handlers keep the sender and the
 * request id, so a choice goes back to the page that asked and can be matched to its request.
 */
import type { MenuItem } from '../../../desktop/dialogs.ts';
import type { AppWindow } from '../../../desktop/types.ts';
import { t } from '../../../i18n/translate.ts';
import { UI } from '../../../shared/ipc-channels.ts';
import { createLogger } from '../../logging/logger.ts';
import { appWindowOf } from '../../windows/app-windows.ts';
import { emit, type Ipc } from '../handle.ts';
import type { MessageSender } from '../messages.ts';
import { parseDynamicMenuRequest } from './dynamic-menu.ts';
import { parseNativeContextMenuRequest } from './native-context-menu.ts';

const log = createLogger('menu');

interface MenuNeeds extends Pick<Ipc, 'handle'> {
  readonly windowOf?: (contentsId: number) => Pick<AppWindow, 'dialogs'> | undefined;
}

/** A request is answered once its menu is on its way. What the user chooses follows as an event. */
export function registerNativeMenuIpc({ handle, windowOf = appWindowOf }: MenuNeeds): void {
  const popUp = (sender: MessageSender, items: readonly MenuItem[], x: number, y: number): void => {
    // This is not awaited, because the answer must not wait for the user. A failed popup is
    // therefore only logged, and without a window the whole chain is skipped; the page has `ok:
    // true` in both cases.
    windowOf(sender.contents.id)
      ?.dialogs.popupMenu(items, x, y)
      .catch((error: unknown) => log.warn({ err: error }, 'a menu was not shown'));
  };

  handle(UI.nativeContextMenu, {}, (sender, value) => {
    const request = parseNativeContextMenuRequest(value);
    if (!request) return { ok: false, error: 'invalid-native-context-menu' };
    const { requestId, commands, x, y } = request;
    const items = commands.map((command) => ({
      label: t(`be_contextMenu.${command}`),
      click: () => emit(sender, UI.nativeContextAction, { requestId, command }),
    }));
    popUp(sender, items, x, y);
    return { ok: true };
  });

  handle(UI.dynamicMenu, {}, (sender, value) => {
    const menu = parseDynamicMenuRequest(value, (requestId, id) =>
      emit(sender, UI.dynamicMenuAction, { requestId, id }),
    );
    if (!menu) return { ok: false, error: 'invalid-dynamic-menu' };
    popUp(sender, menu.items, menu.x, menu.y);
    return { ok: true };
  });
}

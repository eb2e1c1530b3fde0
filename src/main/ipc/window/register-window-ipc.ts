/*
 * Lets a page control the window it sits in, and opens HTML previews in windows of their own. The
 * title bar requests share one admission and find their window through `ownWindow`. A preview
 * request is parsed first, and its failures come back as answers with an error text rather than as
 * rejections.
 */
import { CHANNELS } from '../../../contract/channels.ts';
import type { AppWindow } from '../../../desktop/types.ts';
import { errorMessageOf } from '../../../shared/error-message.ts';
import type { DesktopHostServices } from '../../composition/host-services.ts';
import { appWindowOf, mainWindow } from '../../windows/app-windows.ts';
import { parseHtmlPreviewRequest } from '../../windows/html-preview/preview-request.ts';
import { pageWindowOf } from '../../windows/page-window.ts';
import type { Admission, Ipc } from '../handle.ts';
import type { MessageSender } from '../messages.ts';

interface WindowNeeds extends Pick<Ipc, 'handle'> {
  readonly desktop?: Pick<DesktopHostServices, 'previewWindows'>;
}

export function registerWindowIpc({ handle, desktop }: WindowNeeds): void {
  const { minimize, toggleMaximize, close, openHtmlPreview } = CHANNELS.window;
  const fromTitleBars: Admission = { senders: 'chrome', refusal: null };
  const ownWindow = (sender: MessageSender): AppWindow | undefined =>
    pageWindowOf(sender) ?? appWindowOf(sender.contents.id);

  // A sender without a window of its own acts on the main window here and in the next request.
  handle(minimize, fromTitleBars, (sender) => (ownWindow(sender) ?? mainWindow())?.minimize());
  handle(toggleMaximize, fromTitleBars, (sender) => (ownWindow(sender) ?? mainWindow())?.toggleMaximize());
  // There is no fallback to the main window: a sender without a window must not close the
  // application's main one.
  handle(close, fromTitleBars, (sender) => ownWindow(sender)?.close());

  handle(openHtmlPreview, {}, async (_sender, request) => {
    const checked = parseHtmlPreviewRequest(request);
    // The parser's refusal already has the form of an answer and goes back as it is.
    if (!checked.ok) return checked;
    if (!desktop) return { ok: false, error: 'html-preview-load-failed' };
    try {
      const { window } = await desktop.previewWindows.open(checked.options);
      return { ok: true, windowId: window.id };
    } catch (error) {
      // `||` and not `??`, so that an error with an empty message also gets the code.
      return { ok: false, error: errorMessageOf(error) || 'html-preview-load-failed' };
    }
  });
}

// What a window does for the main process, which has no hold on the desktop itself.
import type { DesktopOrders, EditCommand } from '../link-messages.ts';

declare function getScreenDetails(): Promise<{
  screens: (Screen & { isPrimary: boolean; availLeft: number; availTop: number })[];
}>;

export const desktopOrders: DesktopOrders = {
  async edit(command: EditCommand) {
    // Everything except the paste commands is left to the browser. Any command whose name starts
    // with paste puts the clipboard in as plain text at the selection, so formatting is lost
    // whichever variant was asked for.
    if (!command.startsWith('paste')) document.execCommand(command);
    else document.execCommand('insertText', false, await navigator.clipboard.readText());
  },
  notify: ({ title, body, silent }) =>
    new Promise((resolve, reject) => {
      const notification = new Notification(title, { body, silent });
      // A promise keeps its first answer, so the close event that follows a click does not turn
      // 'clicked' into 'closed'.
      notification.addEventListener('click', () => {
        notification.close();
        resolve('clicked');
      });
      notification.addEventListener('close', () => resolve('closed'));
      notification.addEventListener('error', () => reject(new Error('The system showed no notification')));
    }),
  copyText: (text) => navigator.clipboard.writeText(text),
  copyImage: (png) =>
    navigator.clipboard.write([new ClipboardItem({ 'image/png': new Blob([png], { type: 'image/png' }) })]),
  async workArea() {
    const { screens } = await getScreenDetails();
    // Where no screen is marked primary the first one stands in, and only an empty list throws.
    const primary = screens.find(({ isPrimary }) => isPrimary) ?? screens[0];
    if (!primary) throw new Error('There is no screen');
    // With a system bar of 25 pixels along the top, y is 25 and the height is that much shorter.
    return { x: primary.availLeft, y: primary.availTop, width: primary.availWidth, height: primary.availHeight };
  },
};

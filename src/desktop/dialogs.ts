// Menus and dialogs of a window. The browser offers a native dialog for opening files alone; the others are drawn in the
// window, by its bridge.
import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import path from 'node:path';
import { t } from '../i18n/translate.ts';
import type { BridgeLink } from './bridge-link.ts';
import type { DialogAnswer, EditCommand, MenuEntry, MessageAnswer, MessageBox, PageDialog } from './link-messages.ts';

export interface MenuItem extends Omit<MenuEntry, 'id' | 'submenu'> {
  /** One of the usual commands of text fields, with its usual label. */
  role?: EditCommand;
  submenu?: MenuItem[];
  click?: () => void;
}

export interface FileFilter {
  name: string;
  extensions: readonly string[];
}

export interface WindowDialogs {
  /** Answers once the menu has closed. The chosen item has been clicked by then. */
  popupMenu(items: readonly MenuItem[], x: number, y: number): Promise<void>;
  showMessage(box: MessageBox): Promise<MessageAnswer>;
  /** Each answers an empty list when the user cancels. */
  openFiles(options?: { multiple?: boolean; filters?: readonly FileFilter[] }): Promise<string[]>;
  openFolders(options: { title: string; message?: string; multiple?: boolean; startIn?: string }): Promise<string[]>;
  /** Answers nothing when the user cancels. An existing file was confirmed. */
  saveFile(options: { title: string; path: string }): Promise<string | undefined>;
}

export function createWindowDialogs(order: BridgeLink['order']): WindowDialogs {
  const texts = () => ({
    folder: t('desktopShell.folder'),
    name: t('desktopShell.fileName'),
    up: t('desktopShell.parentFolder'),
    cancel: t('desktopShell.cancel'),
  });
  const dialogs: WindowDialogs = {
    async popupMenu(items, x, y) {
      const byId: MenuItem[] = [];
      const entry = ({ click, role, submenu, ...shown }: MenuItem): MenuEntry => ({
        ...(role && { label: t(`desktopShell.${role}`) }),
        ...shown,
        id: byId.push({ click, role, ...shown }) - 1,
        ...(submenu && { submenu: submenu.map(entry) }),
      });
      const chosen = await order('popupMenu', items.map(entry), x, y);
      const item = chosen === undefined ? undefined : byId[chosen];
      if (item?.click) item.click();
      else if (item?.role) await order('edit', item.role);
    },

    showMessage: (box) => order('showMessage', box),

    openFiles({ multiple = false, filters = [] } = {}) {
      const accept = filters.flatMap(({ extensions }) => extensions.map((extension) => `.${extension}`));
      return order('chooseFiles', multiple, accept.includes('.*') ? '' : accept.join(','));
    },

    openFolders: ({ startIn = homedir(), ...question }) =>
      order('choosePath', { ...question, startIn, texts: { ...texts(), choose: t('desktopShell.choose') } }),

    async saveFile({ title, path: proposed }) {
      for (let place = proposed; ;) {
        const [startIn, saveAs] = path.isAbsolute(place)
          ? [path.dirname(place), path.basename(place)]
          : [homedir(), place];
        const question = { title, startIn, saveAs, texts: { ...texts(), choose: t('desktopShell.save') } };
        const [chosen] = await order('choosePath', question);
        if (chosen === undefined || !existsSync(chosen)) return chosen;
        const buttons = [t('desktopShell.cancel'), t('desktopShell.replace')];
        const replace = {
          title: t('desktopShell.fileExists', { name: path.basename(chosen) }),
          buttons,
          cancelButton: 0,
        };
        if ((await dialogs.showMessage(replace)).button === 1) return chosen;
        place = chosen;
      }
    },
  };
  return dialogs;
}

/** The page of a guest says or asks something. */
export async function answerPageDialog(dialogs: WindowDialogs, dialog: PageDialog): Promise<DialogAnswer> {
  const site = URL.canParse(dialog.url) ? new URL(dialog.url).host : dialog.url;
  const ok = t('desktopShell.ok');
  const { button, value } = await dialogs.showMessage({
    title: t('desktopShell.pageSays', { site }),
    detail: dialog.message,
    buttons: dialog.type === 'alert' ? [ok] : [t('desktopShell.cancel'), ok],
    defaultButton: dialog.type === 'alert' ? 0 : 1,
    cancelButton: 0,
    ...(dialog.type === 'prompt' && { value: dialog.value }),
  });
  return { accept: dialog.type === 'alert' || button === 1, text: value };
}

import type { MenuItem } from '../../desktop/dialogs.ts';
import type { ContextMenuRequest } from '../../desktop/link-messages.ts';
import type { AppWindow, PageContents } from '../../desktop/types.ts';
import { createLogger } from '../logging/logger.ts';

// Cut, copy and paste for text fields and selected text, in our own pages and in those that a window shows.
const log = createLogger('menu');

export interface TextMenuRules {
  /** Some guests are driven by an agent, or show a menu of their own. */
  readonly allowsNativeContextMenu?: (guest: PageContents) => boolean;
}

export function registerTextMenus(window: AppWindow, rules: TextMenuRules = {}): void {
  registerEditableContextMenu(window.contents, window, rules);
  window.on('did-attach-guest', ({ contents }) => registerEditableContextMenu(contents, window, rules));
}

export function registerEditableContextMenu(contents: PageContents, window: AppWindow, rules: TextMenuRules): void {
  let isFocused = contents.kind === 'window';
  if (contents.kind !== 'window') {
    contents.on('focus', () => (isFocused = true));
    contents.on('blur', () => (isFocused = false));
  }

  const show = async (request: ContextMenuRequest): Promise<void> => {
    const items = textMenuItems(contents, request);
    if (!items) return;
    if (contents.kind === 'window') return window.dialogs.popupMenu(items, request.x, request.y);
    // An agent clicks in pages that the user does not look at.
    if (rules.allowsNativeContextMenu?.(contents) === false) return;
    const origin = await window.guestOrigin(contents);
    // The press that asks for the menu may have brought the focus, which is told a moment later.
    if (!isFocused || !window.focused || !window.visible) return;
    if (origin) await window.dialogs.popupMenu(items, origin.x + request.x, origin.y + request.y);
  };
  contents.on('context-menu', (request) => {
    show(request).catch((error: unknown) => log.warn({ err: error }, 'the menu of a text was not shown'));
  });
}

function textMenuItems(contents: PageContents, request: ContextMenuRequest): MenuItem[] | undefined {
  const { isEditable, selectionText, canCut, canCopy, canPaste } = request;
  const hasSelection = selectionText.trim() !== '';
  if (!isEditable && !hasSelection) return undefined;
  const item = (role: NonNullable<MenuItem['role']>, enabled = true): MenuItem => ({
    role,
    enabled,
    click: () => contents.edit(role),
  });
  const selectAll = [{ type: 'separator' } as const, item('selectAll')];
  return isEditable
    ? [item('cut', canCut), item('copy', canCopy), item('paste', canPaste), ...selectAll]
    : [item('copy', canCopy || hasSelection), ...selectAll];
}

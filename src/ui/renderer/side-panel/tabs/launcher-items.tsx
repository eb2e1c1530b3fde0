/*
 * Defines what can be opened in the side panel and renders it without fixing the surrounding
 * element. `LauncherItems` filters the list, builds icon, label and shortcut for each item, and
 * passes them with a ready `open` callback to the caller's `renderItem`. A menu and a plain list
 * of buttons can thus share the same items.
 */
import { Fragment, type ReactNode } from 'react';
import type { ShortcutId } from '../../../../shared/shortcuts.ts';
import { useShortcutLabel } from '../../hooks/shortcut-store.ts';
import { useI18n } from '../../i18n-provider.tsx';
import { Icon } from '../../kit/icon.tsx';
import { Kbd } from '../../kit/kbd.tsx';
import { useOptionalPages } from './use-optional-pages.ts';
import { SIDE_TAB_KINDS, type SideTabKind } from './side-tab.ts';

export interface LauncherItem {
  kind: SideTabKind;
  labelKey: string;
  shortcutId?: ShortcutId;
}

/**
 * The order here is the order on screen. Each `kind` may occur only once, because it is also the
 * React key of its item.
 */
export const LAUNCHER_ITEMS: readonly LauncherItem[] = [
  { kind: 'review', labelKey: 'chatPreviewRail.launcher.review', shortcutId: 'workspace.openReview' },
  { kind: 'browser', labelKey: 'chatPreviewRail.launcher.browser', shortcutId: 'workspace.openBrowser' },
  { kind: 'file', labelKey: 'chatPreviewRail.launcher.file', shortcutId: 'workspace.openFile' },
  { kind: 'subagent', labelKey: 'chatPreviewRail.launcher.subagent', shortcutId: 'workspace.openSubagent' },
  { kind: 'side-chat', labelKey: 'chatPreviewRail.launcher.sideChat', shortcutId: 'workspace.openSideChat' },
  { kind: 'preview', labelKey: 'chatPreviewRail.tab.preview' },
  { kind: 'terminal', labelKey: 'sidebar.view.terminal' },
];

export interface LauncherItemsProps {
  onOpen: (kind: SideTabKind) => void;
  /**
   * The caller has to attach `open` to its own element; nothing else here reacts to a click or a
   * key.
   */
  renderItem: (item: LauncherItem, content: ReactNode, open: () => void) => ReactNode;
}

/** What can be opened beside a chat. A window that shows no web pages does not offer one. */
export function LauncherItems({ onOpen, renderItem }: LauncherItemsProps) {
  // Without pages the `browser` item is dropped, which leaves six of the seven.
  const showsPages = useOptionalPages() !== undefined;
  return LAUNCHER_ITEMS.filter(({ kind }) => kind !== 'browser' || showsPages).map((item) => (
    <Fragment key={item.kind}>{renderItem(item, <ItemContent item={item} />, () => onOpen(item.kind))}</Fragment>
  ));
}

function ItemContent({ item: { kind, labelKey, shortcutId } }: { item: LauncherItem }) {
  const { t } = useI18n();
  return (
    <>
      <Icon name={SIDE_TAB_KINDS[kind].icon} className="text-muted-foreground" />
      <span className="min-w-0 flex-1 truncate text-left">{t(labelKey)}</span>
      {shortcutId && <ShortcutCap id={shortcutId} />}
    </>
  );
}

function ShortcutCap({ id }: { id: ShortcutId }) {
  const label = useShortcutLabel(id);
  // A null label means there is no shortcut to show, so no empty key cap is drawn.
  return label === null ? null : <Kbd>{label}</Kbd>;
}

/*
 * Turns the reason why keys were not taken into one translated line for the user.
 */
import type { Translate } from '../../../../i18n/runtime.ts';
import { shortcutDefinition } from '../../../../shared/shortcuts.ts';
import type { ShortcutRefusal } from '../../../../shared/shortcuts/bindings.ts';

/** Why keys were not taken. */
export type ShortcutNotice =
  | { kind: 'failure'; message: string }
  | { kind: 'unsupported' }
  | ({ kind: 'refusal' } & ShortcutRefusal);

export function shortcutNoticeText(notice: ShortcutNotice, t: Translate): string {
  if (notice.kind === 'failure') return notice.message;
  if (notice.kind === 'refusal') {
    if (notice.reason === 'needs-modifier') return t('shortcutsTab.notice.needsModifier');
    if (notice.reason === 'os-reserved') return t('shortcutsTab.notice.osReserved');
    if (notice.reason === 'fixed-key' && notice.ownerId) {
      return t('shortcutsTab.notice.fixedKey', { label: t(shortcutDefinition(notice.ownerId).labelKey) });
    }
  }
  // Besides the kind 'unsupported', a fixed-key refusal without an `ownerId` ends here, since
  // there is no definition to take a label from.
  return t('shortcutsTab.notice.unsupported');
}

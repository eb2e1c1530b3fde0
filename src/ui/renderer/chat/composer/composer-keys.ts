/*
 * Decides who gets a key pressed in the composer's field. Input methods come first, then open
 * menus, then, for keys without modifiers, the input history, the proposed reply and the deletion
 * of a whole token. The first taker ends the search and the browser's own action is prevented;
 * what nobody takes may still dismiss a reply or send. Changes of text go through the draft, not
 * the field.
 */
import type { KeyboardEvent } from 'react';
import { matchesShortcut } from '../../hooks/shortcut-store.ts';
import { suggestedReplies } from '../../hooks/use-suggested-replies.ts';
import type { ComposerDraft } from './composer-draft.ts';
import { tokenBefore } from './inline-tokens.ts';
import type { InputHistory } from './input-history.ts';
import type { TriggerMenu } from './trigger-menu.ts';

export interface ComposerKeyNeeds {
  draft: ComposerDraft;
  menus: readonly TriggerMenu<unknown>[];
  history: InputHistory;
  recallInputs: () => readonly string[];
  /** The reply on offer in this composer. */
  suggestion: string | undefined;
  /**
   * Holds back history and replies here; Enter still calls onSend.
   */
  disabled: boolean;
  onPlainPaste: (isPlain: boolean) => void;
  /** Called in the key press itself, whose proof of a user does not last. */
  onSend: () => void;
}

type FieldKey = KeyboardEvent<HTMLTextAreaElement>;

/** A key that belongs to an input method: it ends a character there, and means nothing here. */
const isOfInputMethod = ({ nativeEvent, keyCode }: FieldKey): boolean => nativeEvent.isComposing || keyCode === 229;
const isPlainKey = ({ shiftKey, altKey, ctrlKey, metaKey }: FieldKey): boolean =>
  !shiftKey && !altKey && !ctrlKey && !metaKey;

export function handleComposerKey(event: FieldKey, needs: ComposerKeyNeeds): void {
  if (isOfInputMethod(event)) return;
  // Reported before anything can take the key, and with false for other keys too.
  needs.onPlainPaste(matchesShortcut('composer.plainPaste', event));
  const isHandled =
    needs.menus.some((menu) => menu.open && menuTakes(event, menu)) ||
    (isPlainKey(event) && (historyTakes(event, needs) || suggestionTakes(event, needs) || tokenTakes(event, needs)));
  if (isHandled) {
    event.preventDefault();
    return;
  }
  if (event.key === 'Escape' && needs.suggestion !== undefined) suggestedReplies.dismiss(); // and it means more elsewhere
  // Shift+Enter is left to the browser, which breaks the line.
  if (event.key !== 'Enter' || event.shiftKey) return;
  event.preventDefault();
  if (!event.metaKey && !event.ctrlKey) needs.onSend(); // with them it sends at once, which the pane sees to
}

function menuTakes(event: FieldKey, menu: TriggerMenu<unknown>): boolean {
  // A choice needs a bare key, so Ctrl+Enter passes an open menu by.
  const isChoice = (event.key === 'Enter' || event.key === 'Tab') && isPlainKey(event);
  if (event.key === 'ArrowDown') menu.move(1);
  else if (event.key === 'ArrowUp') menu.move(-1);
  else if (event.key === 'Escape') menu.close();
  else if (isChoice) menu.accept();
  else return false;
  return true;
}

function historyTakes({ key, currentTarget }: FieldKey, needs: ComposerKeyNeeds): boolean {
  const { value, selectionStart, selectionEnd } = currentTarget;
  // With a selection, the arrows keep their usual meaning.
  if ((key !== 'ArrowUp' && key !== 'ArrowDown') || needs.disabled || selectionStart !== selectionEnd) return false;
  const inputs = needs.recallInputs();
  const text = needs.history[key === 'ArrowUp' ? 'older' : 'newer'](inputs, value, selectionStart);
  // Nothing to recall: the arrow moves the caret as usual.
  if (text === undefined) return false;
  needs.draft.setText(text);
  return true;
}

function suggestionTakes({ key, currentTarget }: FieldKey, { suggestion, disabled, draft }: ComposerKeyNeeds): boolean {
  if (key !== 'Tab' || suggestion === undefined || currentTarget.value !== '') return false;
  if (!disabled) {
    draft.setText(suggestion);
    suggestedReplies.take();
  }
  // Also taken while disabled, so Tab does not move the focus away.
  return true;
}

function tokenTakes({ key, currentTarget }: FieldKey, { draft }: ComposerKeyNeeds): boolean {
  const { value, selectionStart, selectionEnd } = currentTarget;
  // A selection is left to the browser. For "[Image #1]" with the caret at 10, the range 0 to 10
  // goes.
  const token = key === 'Backspace' && selectionStart === selectionEnd && tokenBefore(value, selectionStart);
  if (!token) return false;
  draft.replaceRange(token.start, token.end, '');
  return true;
}

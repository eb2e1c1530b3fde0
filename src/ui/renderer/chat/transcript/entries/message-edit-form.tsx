/*
 * Lets the user rewrite a message in place, holding the draft locally until the parent is told to
 * save or cancel. The buttons and the keyboard lead to the same two callbacks, and busy blocks
 * both routes while a save is under way.
 */
import { type KeyboardEvent, useState } from 'react';
import { useI18n } from '../../../i18n-provider.tsx';
import { Button } from '../../../kit/button.tsx';
import { Textarea } from '../../../kit/form.tsx';
import { cn } from '../../../kit/class-names.ts';
import { Spinner } from '../../../kit/spinner.tsx';
import { wordBreaksOf } from '../../word-breaks.ts';

interface MessageEditFormProps {
  text: string;
  busy: boolean;
  onSave: (text: string) => void;
  onCancel: () => void;
}

/** A browser begins at the start of a text. */
const writeOn = (field: HTMLTextAreaElement | null): void =>
  field?.setSelectionRange(field.value.length, field.value.length);

export function MessageEditForm({ text, busy, onSave, onCancel }: MessageEditFormProps) {
  const { t } = useI18n();
  // text only seeds the draft; a later change of the prop does not overwrite what is being typed.
  const [draft, setDraft] = useState(text);
  const isReady = draft.trim() !== '' && !busy;
  const onKeyDown = (event: KeyboardEvent) => {
    // While an input method is composing, Enter and Escape belong to it: Enter may confirm a
    // candidate and must not send the message.
    if (event.nativeEvent.isComposing) return;
    if (event.key === 'Escape' && !busy) onCancel();
    if (event.key !== 'Enter' || event.shiftKey) return;
    // Runs before the check on isReady, so Enter on a blank or busy draft adds no line break
    // either. Shift+Enter has already left above and keeps its usual effect.
    event.preventDefault();
    if (isReady) onSave(draft);
  };
  // writeOn lives outside the component so that the ref stays the same function. An inline one
  // would be called again after each drawing and throw the caret to the end on every keystroke.
  return (
    <div className="flex w-full flex-col gap-2">
      <Textarea
        autoFocus
        ref={writeOn}
        aria-label={t('userMessage.editLabel')}
        value={draft}
        readOnly={busy}
        onChange={(event) => setDraft(event.target.value)}
        onKeyDown={onKeyDown}
        className={cn('field-sizing-content max-h-80 text-read!', wordBreaksOf(draft))}
      />
      <div className="flex justify-end gap-2">
        <Button size="sm" variant="outline" disabled={busy} onClick={onCancel}>
          {t('userMessage.cancel')}
        </Button>
        <Button size="sm" disabled={!isReady} onClick={() => onSave(draft)}>
          {busy && <Spinner size={12} />}
          {t('userMessage.save')}
        </Button>
      </div>
    </div>
  );
}

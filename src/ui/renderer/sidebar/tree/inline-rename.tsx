/*
 * Edits a name in place: the field opens with the old name selected, and Enter, Escape or a loss
 * of focus all go through `end`, which finishes the edit once.
 */
import { useRef } from 'react';
import { useI18n } from '../../i18n-provider.tsx';

interface InlineRenameProps {
  name: string;
  onCommit: (name: string) => void;
  /** Called after a commit, too. The focus is free when it did not go elsewhere. */
  onEnd: (focusIsFree: boolean) => void;
  'data-testid'?: string;
}

/**
 * Kept outside the component so that the ref stays the same function: a new one per render would
 * select the text again amid typing. React passes null on unmount.
 */
const begin = (field: HTMLInputElement | null) => {
  field?.focus();
  field?.select();
};

export function InlineRename({ name, onCommit, onEnd, 'data-testid': testId }: InlineRenameProps) {
  const { t } = useI18n();
  const ended = useRef(false);
  const end = (focusIsFree: boolean, text = '') => {
    if (ended.current) return; // the field loses the focus as it goes
    ended.current = true;
    // Escape, blur and a blank name arrive as empty text and commit nothing.
    if (text) onCommit(text);
    onEnd(focusIsFree);
  };
  return (
    <input
      ref={begin}
      aria-label={t('sidebar.renamePlaceholder')}
      placeholder={t('sidebar.renamePlaceholder')}
      defaultValue={name}
      data-testid={testId}
      onClick={(event) => event.stopPropagation()}
      onBlur={(event) => end(event.relatedTarget === null)}
      onKeyDown={(event) => {
        event.stopPropagation();
        // During composition, Enter belongs to the input method and must not commit.
        if (event.nativeEvent.isComposing) return;
        if (event.key === 'Enter') end(true, event.currentTarget.value.trim());
        else if (event.key === 'Escape') end(true);
      }}
      className="h-6 min-w-0 flex-1 rounded-code border border-input bg-background px-1.5 text-foreground outline-none"
    />
  );
}

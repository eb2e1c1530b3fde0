/*
 * Lets the user type a font stack and hands it on only when it is finished and usable. While
 * nothing is being edited the field shows the value from outside, otherwise the edited text. Enter
 * and leaving the field both commit, and Escape drops the edit.
 */
import { useId, useRef, useState } from 'react';
import { isValidFontFamilyOverride } from '../../../../shared/appearance.ts';
import { useI18n } from '../../i18n-provider.tsx';
import { Input } from '../../kit/form.tsx';

interface FontStackInputProps {
  value: string;
  label: string;
  /** An empty text brings the usual font back. */
  onCommit: (family: string) => void;
}

export function FontStackInput({ value, label, onCommit }: FontStackInputProps) {
  const { t } = useI18n();
  const hint = useId();
  const [edited, setEdited] = useState<string>();
  // A ref and not state, because the blur that Escape sets off reads it before the next drawing.
  const cancelled = useRef(false);
  const text = edited ?? value;
  const isInvalid = text.trim() !== '' && !isValidFontFamilyOverride(text.trim());

  const commit = () => {
    // An invalid text stays in the field with its mark, so that it can be corrected.
    if (cancelled.current || isInvalid) return;
    setEdited(undefined);
    if (text.trim() !== value.trim()) onCommit(text.trim());
  };
  return (
    <details open={value !== '' || undefined}>
      <summary className="w-fit rounded-control text-meta text-muted-foreground hover:text-foreground">
        {t('appearanceTab.fontFamilyCustomSummary')}
      </summary>
      <div className="flex flex-col gap-1 pt-2">
        <Input
          aria-label={label}
          aria-describedby={hint}
          aria-invalid={isInvalid}
          maxLength={256}
          autoComplete="off"
          spellCheck={false}
          placeholder={t('appearanceTab.fontFamilyCustomPlaceholder')}
          className={isInvalid ? 'border-destructive!' : undefined}
          value={text}
          onFocus={() => (cancelled.current = false)}
          onChange={(event) => setEdited(event.target.value)}
          onBlur={commit}
          onKeyDown={(event) => {
            // While an input method is composing, Enter and Escape belong to it.
            if (event.nativeEvent.isComposing) return;
            if (event.key === 'Enter') commit();
            if (event.key !== 'Escape') return;
            event.stopPropagation();
            // Must be set before blur, whose commit still sees the old text and would hand it on.
            cancelled.current = true;
            setEdited(undefined);
            event.currentTarget.blur();
          }}
        />
        <p id={hint} className="text-meta text-muted-foreground">
          {t('appearanceTab.fontFamilyCustomHint')}
        </p>
      </div>
    </details>
  );
}

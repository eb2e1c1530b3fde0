/*
 * Renders a labelled text field as a small form that keeps a local draft and hands it over on
 * submit. Typing changes only the draft. Submitting normalizes it, shows the result in the field
 * and commits it if it differs from the value prop. A new value prop replaces the draft.
 */
import { type ReactNode, useId, useState } from 'react';
import { useI18n } from '../../i18n-provider.tsx';
import { Button } from '../../kit/button.tsx';
import { Input, Label } from '../../kit/form.tsx';

interface CommittedTextFieldProps {
  label: string;
  value: string;
  placeholder?: string;
  help?: ReactNode;
  disabled?: boolean;
  normalize?: (text: string) => string;
  onCommit: (text: string) => void;
  children?: ReactNode;
}

const trimmed = (text: string): string => text.trim();

/** A text that holds once the user says so, not with every letter. */
export function CommittedTextField(props: CommittedTextFieldProps) {
  const { label, value, placeholder, help, disabled = false, normalize = trimmed, onCommit, children } = props;
  const { t } = useI18n();
  const id = useId();
  const [text, setText] = useState(value);
  const [given, setGiven] = useState(value);
  // Setting state during render makes React start again with the new value before the old draft is
  // painted. The comparison with given stops this after one pass.
  if (given !== value) {
    setGiven(value);
    setText(value);
  }
  return (
    <form
      className="flex flex-col gap-1.5"
      onSubmit={(event) => {
        event.preventDefault();
        const next = normalize(text);
        setText(next);
        // With value 'abc', a draft of 'abc ' enables the button but trims to 'abc', so the field
        // is tidied and nothing is committed.
        if (next !== value) onCommit(next);
      }}
    >
      <Label htmlFor={id}>{label}</Label>
      <div className="flex items-center gap-2">
        <Input
          id={id}
          autoComplete="off"
          spellCheck={false}
          placeholder={placeholder}
          disabled={disabled}
          value={text}
          onChange={(event) => setText(event.target.value)}
        />
        <Button type="submit" size="sm" variant="outline" disabled={disabled || text === value}>
          {t('common.save')}
        </Button>
      </div>
      {help && <p className="text-meta text-muted-foreground text-pretty">{help}</p>}
      {children}
    </form>
  );
}

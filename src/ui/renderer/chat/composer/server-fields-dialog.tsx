/*
 * Shows a form of text fields whose names and words come from a server. It is fully controlled:
 * the caller owns the values, decides whether they suffice and mounts or unmounts the dialog,
 * while each keystroke goes back through onChange. The button in the footer and the Enter key both
 * end in the same onSubmit.
 */
import { useI18n } from '../../i18n-provider.tsx';
import { Button } from '../../kit/button.tsx';
import { Dialog, DialogContent } from '../../kit/dialog.tsx';
import { Input, Label } from '../../kit/form.tsx';

export interface ServerField {
  /**
   * Serves as the key into the values and as part of the element's id, so it must be unique among
   * the fields.
   */
  name: string;
  /** As it is shown: the name comes from the server. */
  label: string;
  /** Whether it must be filled. */
  note: string;
  description?: string | undefined;
}

export interface ServerFieldsDialogProps {
  /** Of the texts: the family's keys begin so. */
  texts: 'app.mcpResourceTemplate' | 'app.mcpPromptArgs';
  testId: string;
  fieldTestId: string;
  title: string;
  description: string;
  fields: readonly ServerField[];
  /**
   * Set as maxLength on each input, which limits what the user types, not what the caller puts
   * into the values.
   */
  maxValueChars: number;
  /** What the server asks for can be filled in here at all. */
  isRunnable: boolean;
  /**
   * Disables only the visible button. Enter still calls onSubmit, so the caller must check again
   * there.
   */
  canSubmit: boolean;
  values: Readonly<Record<string, string>>;
  /**
   * Gets the whole record with one entry replaced, not just the changed field.
   */
  onChange: (values: Readonly<Record<string, string>>) => void;
  onCancel: () => void;
  onSubmit: () => void;
}

/** A server wants to know something before it gives what the user has chosen. Its words are shown as what they are: foreign. */
export function ServerFieldsDialog(props: ServerFieldsDialogProps) {
  const { texts, testId, fieldTestId, title, description, fields, maxValueChars, isRunnable, canSubmit } = props;
  const { values, onChange, onCancel, onSubmit } = props;
  const { t } = useI18n();
  // The dialog is open for as long as it is mounted. Dismissing it only calls onCancel, and it
  // disappears when the caller stops rendering it.
  return (
    <Dialog open onOpenChange={(isOpen) => !isOpen && onCancel()}>
      <DialogContent
        size="medium"
        data-testid={`${testId}-dialog`}
        title={title}
        description={description}
        footer={
          <>
            <Button size="sm" variant="outline" data-testid={`${testId}-cancel`} onClick={onCancel}>
              {t(`${texts}Cancel`)}
            </Button>
            <Button size="sm" data-testid={`${testId}-submit`} disabled={!canSubmit} onClick={onSubmit}>
              {t(`${texts}Submit`)}
            </Button>
          </>
        }
      >
        {!isRunnable && (
          <p role="alert" data-testid={`${testId}-unrunnable`} className="text-ui">
            {t(`${texts}Unrunnable`)}
          </p>
        )}
        <form
          className="flex flex-col gap-3"
          onSubmit={(event) => {
            // Without this the browser would submit the form itself and load a page.
            event.preventDefault();
            // The footer stands outside the form, so its button has its own onClick. The hidden
            // submit button inside is what lets Enter submit when there are several fields.
            onSubmit();
          }}
        >
          {fields.map(({ name, label, note, description: about }) => (
            <div key={name} className="flex flex-col gap-1">
              <Label htmlFor={`${fieldTestId}-${name}`}>
                {label}
                <span className="text-meta font-normal text-muted-foreground">{note}</span>
              </Label>
              {about && <p className="text-meta text-muted-foreground">{about}</p>}
              <Input
                id={`${fieldTestId}-${name}`}
                data-testid={`${fieldTestId}-${name}`}
                autoComplete="off"
                maxLength={maxValueChars}
                disabled={!isRunnable}
                value={values[name] ?? ''}
                onChange={({ target }) => onChange({ ...values, [name]: target.value })}
              />
            </div>
          ))}
          <button type="submit" hidden aria-hidden="true" tabIndex={-1} />
        </form>
        <p className="text-meta text-muted-foreground">{t(`${texts}Untrusted`)}</p>
      </DialogContent>
    </Dialog>
  );
}

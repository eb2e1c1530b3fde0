/*
 * Draws the choices of a question and, if allowed, a text field, and turns clicks and keys into
 * new drafts. The draft belongs to the parent: changes go up through `onChange` and come back as a
 * prop, and only the active slot is kept here. Slots number the choices from 0 and put the text
 * field after them; `elements` uses the same numbers to find what to focus. The parent can move
 * the focus from outside through the handle.
 */
import { type KeyboardEvent, type Ref, useId, useImperativeHandle, useRef, useState } from 'react';
import type { AskUserQuestion } from '../../../../../shared/ask-user-question.ts';
import { useI18n } from '../../../i18n-provider.tsx';
import { cn } from '../../../kit/class-names.ts';
import { Textarea } from '../../../kit/form.tsx';
import { Icon } from '../../../kit/icon.tsx';
import { alternativesOf, choose, isAnswered, isChosen, type QuestionDraft } from './question-answers.ts';

/**
 * Handed to the field as its maxLength; nothing here cuts a longer draft.
 */
const MAX_FREE_TEXT = 500;

/**
 * Both return false when there is no slot to go to, so that the caller can put the focus
 * elsewhere.
 */
export interface QuestionBodyHandle {
  focusFirstAnswer: () => boolean;
  arrowNav: (step: 1 | -1) => boolean;
}

interface QuestionBodyProps {
  item: AskUserQuestion;
  draft: QuestionDraft;
  disabled: boolean;
  /**
   * Gets the whole new draft, not just the part that changed.
   */
  onChange: (draft: QuestionDraft) => void;
  /** Enter: the question is done with. */
  onAdvance: (draft: QuestionDraft) => void;
  ref?: Ref<QuestionBodyHandle>;
}

/** One question with its answers. The arrow keys walk through them, the field for another answer being the last. */
export function QuestionBody({ item, draft, disabled, onChange, onAdvance, ref }: QuestionBodyProps) {
  const { t } = useI18n();
  const { question, choices, recommendedIndex, allowMultiple = false, allowFreeText = false } = item;
  const questionId = useId();
  // With three choices and a text field there are 4 slots, and the field is slot 3.
  const slots = choices.length + (allowFreeText ? 1 : 0);
  // Read from the draft on mounting only, so another question needs another key. The active slot
  // also decides which option Tab reaches: while the field is active, slot 3 after three choices,
  // Math.min picks option 2, so the list can still be entered.
  const [active, setActive] = useState(() => firstActive(item, draft));
  const elements = useRef<(HTMLElement | null)[]>([]);
  const alternatives = alternativesOf(item);

  const moveTo = (slot: number): boolean => {
    if (slots === 0) return false;
    // Adding `slots` first keeps a step above the first slot from turning negative: of 4 slots, -1
    // becomes 3 and 4 becomes 0.
    const next = (slot + slots) % slots;
    // Set here as well as in onFocus, since a disabled element takes no focus and would not report
    // any.
    setActive(next);
    elements.current[next]?.focus();
    return true;
  };
  // Without a dependency list the handle is renewed on each render, so `arrowNav` starts from the
  // current `active`.
  useImperativeHandle(ref, () => ({ focusFirstAnswer: () => moveTo(0), arrowNav: (step) => moveTo(active + step) }));

  const onChoose = (index: number) => onChange(choose(item, draft, index));
  const onOptionKey = (event: KeyboardEvent, index: number) => {
    if (disabled) return;
    if (event.key === 'ArrowDown') moveTo(index + 1);
    else if (event.key === 'ArrowUp') moveTo(index - 1);
    else if (event.key === ' ') onChoose(index);
    else if (event.key === 'Enter') {
      // Of several answers those that are marked count; of one, the line that the key was pressed on.
      const next = allowMultiple && isAnswered(item, draft) ? draft : choose(item, draft, index);
      // The same draft goes to both calls. The parent's state does not change before its next
      // render, so `onAdvance` could not find the choice there yet.
      onChange(next);
      onAdvance(next);
    } else return;
    // The browser also turns Enter on a button into a click, which would run `onChoose` a second
    // time. A key that is not handled returns before this and goes on to the card.
    event.preventDefault();
    event.stopPropagation();
  };
  const onFieldKey = (event: KeyboardEvent) => {
    // While an input method is composing, Enter and the arrows belong to it: Enter accepts the
    // word and must not end the question.
    if (event.nativeEvent.isComposing) return;
    // Shift+Enter falls through and makes a new line. The arrows leave the field only if there are
    // choices to go to: down wraps round to the first one, up goes to the last. In a field that
    // stands alone they move the caret.
    if (event.key === 'Enter' && !event.shiftKey) onAdvance(draft);
    else if (slots > 1 && event.key === 'ArrowDown') moveTo(choices.length + 1);
    else if (slots > 1 && event.key === 'ArrowUp') moveTo(choices.length - 1);
    else return;
    event.preventDefault();
    event.stopPropagation();
  };

  return (
    <div className="flex flex-col gap-2">
      <p id={questionId} data-testid="ask-question-text" className="text-read whitespace-pre-wrap text-pretty">
        {question}
      </p>
      {choices.length > 0 && (
        <div
          role="listbox"
          aria-labelledby={questionId}
          aria-multiselectable={allowMultiple}
          className="flex flex-col gap-1"
        >
          {choices.map((label, index) => {
            // Being chosen and being active are separate: walking with the arrows moves the focus
            // and marks nothing.
            const isSelected = isChosen(item, draft, index);
            return (
              <button
                key={label}
                ref={(element) => void (elements.current[index] = element)}
                type="button"
                role="option"
                aria-selected={isSelected}
                disabled={disabled}
                tabIndex={index === Math.min(active, choices.length - 1) ? 0 : -1}
                onFocus={() => setActive(index)}
                onClick={() => onChoose(index)}
                onKeyDown={(event) => onOptionKey(event, index)}
                className={cn(
                  'flex min-h-8 items-center gap-2 rounded-control border px-2.5 py-1.5 text-left text-ui',
                  isSelected ? 'border-border-strong bg-accent' : 'border-border-subtle hover:bg-accent/60',
                )}
              >
                <Mark isSelected={isSelected} isBox={allowMultiple} />
                <span className="min-w-0 flex-1 wrap-anywhere">{label}</span>
                {index === recommendedIndex && <Badge kind="recommend" />}
                {alternatives.includes(index) && <Badge kind="alt" />}
              </button>
            );
          })}
        </div>
      )}
      {allowFreeText && (
        <Textarea
          ref={(element) => void (elements.current[choices.length] = element)}
          data-testid="ask-freetext-input"
          aria-labelledby={questionId}
          rows={2}
          maxLength={MAX_FREE_TEXT}
          disabled={disabled}
          value={draft.freeText ?? ''}
          placeholder={item.placeholder || t('askUserQuestionCard.freeTextPlaceholder')}
          onChange={(event) => onChange({ ...draft, freeText: event.target.value })}
          onFocus={() => setActive(choices.length)}
          onKeyDown={onFieldKey}
          className="min-h-0! resize-none"
        />
      )}
    </div>
  );
}

function firstActive({ choices, allowFreeText }: AskUserQuestion, { choiceIndex, freeText }: QuestionDraft): number {
  // A single choice made earlier comes first, index 0 included because of `??`; then text that was
  // typed, which with three choices gives slot 3; otherwise the first slot.
  return choiceIndex ?? (allowFreeText && freeText ? choices.length : 0);
}

/**
 * Hidden from screen readers because `aria-selected` on the option says the same. A box stands for
 * several answers, a circle for one.
 */
function Mark({ isSelected, isBox }: { isSelected: boolean; isBox: boolean }) {
  return (
    <span
      aria-hidden="true"
      className={cn(
        'flex size-4 shrink-0 items-center justify-center border',
        isBox ? 'rounded-code' : 'rounded-full',
        isSelected ? 'border-primary bg-primary text-primary-foreground' : 'border-ui-line',
      )}
    >
      {isSelected && (isBox ? <Icon name="check" className="size-3!" strokeWidth={3} /> : <Dot />)}
    </span>
  );
}

const Dot = () => <span className="size-1.5 rounded-full bg-primary-foreground" />;

/**
 * `kind` picks the text and is also part of the test id, so renaming one changes what tests look
 * for.
 */
function Badge({ kind }: { kind: 'recommend' | 'alt' }) {
  const { t } = useI18n();
  return (
    <span
      data-testid={`ask-badge-${kind}`}
      className="shrink-0 rounded-code border border-border px-1.5 text-tiny text-foreground"
    >
      {t(kind === 'recommend' ? 'askUserQuestionCard.badgeRecommend' : 'askUserQuestionCard.badgeAlt')}
    </span>
  );
}

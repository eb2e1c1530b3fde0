/*
 * Shows which keys work in the question card, built from three flags and hidden while the
 * container is narrow.
 */
import { Fragment } from 'react';
import { useI18n } from '../../../i18n-provider.tsx';
import { Kbd } from '../../../kit/kbd.tsx';

interface KeyboardHintProps {
  hasAnswerNavigation: boolean;
  isMulti: boolean;
  onConfirmStep: boolean;
}

export function KeyboardHint({ hasAnswerNavigation, isMulti, onConfirmStep }: KeyboardHintProps) {
  const { t } = useI18n();
  // With several questions Enter is labelled as the step onward until the confirm step, where it
  // becomes sending. A single question shows the send label from the start.
  const enter = isMulti && !onConfirmStep ? 'askUserQuestionCard.nextReviewLabel' : 'askUserQuestionCard.sendButton';
  // The key text also serves as the React key, so no two hints may share one.
  const hints = [
    ['Enter', enter],
    ...(hasAnswerNavigation ? [['↑↓', 'askUserQuestionCard.answerNavHint']] : []),
    ...(isMulti ? [['←→', 'askUserQuestionCard.questionNavHint']] : []),
  ] as const;
  return (
    <p
      data-testid="ask-keyboard-hint"
      className="hidden min-w-0 flex-1 items-center justify-end gap-1.5 text-tiny text-muted-foreground @min-[560px]:flex"
    >
      {hints.map(([key, text], index) => (
        <Fragment key={key}>
          {index > 0 && <span aria-hidden="true">·</span>}
          <Kbd>{key}</Kbd>
          <span className="truncate">{t(text!)}</span>
        </Fragment>
      ))}
    </p>
  );
}

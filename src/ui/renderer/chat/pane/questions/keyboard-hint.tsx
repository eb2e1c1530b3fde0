import { useI18n } from '../../../i18n-provider.tsx';
import { Kbd } from '../../../kit/kbd.tsx';

interface KeyboardHintProps {
  hasAnswerNavigation: boolean;
  isMulti: boolean;
  onConfirmStep: boolean;
}

export function KeyboardHint({ hasAnswerNavigation, isMulti, onConfirmStep }: KeyboardHintProps) {
  const { t } = useI18n();
  const enter = isMulti && !onConfirmStep ? 'askUserQuestionCard.nextReviewLabel' : 'askUserQuestionCard.sendButton';
  return (
    <p
      data-testid="ask-keyboard-hint"
      className="hidden min-w-0 flex-1 items-center justify-end gap-1.5 truncate text-tiny text-muted-foreground @min-[560px]:flex"
    >
      <Kbd>Enter</Kbd>
      {t(enter)}
      {hasAnswerNavigation && (
        <>
          · <Kbd>↑↓</Kbd> {t('askUserQuestionCard.answerNavHint')}
        </>
      )}
      {isMulti && (
        <>
          · <Kbd>←→</Kbd> {t('askUserQuestionCard.questionNavHint')}
        </>
      )}
    </p>
  );
}

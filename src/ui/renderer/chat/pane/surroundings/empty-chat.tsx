/*
 * Greets the user in an empty conversation, names the project if there is one, and passes a chosen
 * task up through onChoose.
 */
import { useI18n } from '../../../i18n-provider.tsx';
import { type SuggestedTask, SuggestedTasks } from './suggested-tasks.tsx';

interface EmptyChatProps {
  projectName: string | undefined;
  onChoose: (task: SuggestedTask) => void;
}

export function EmptyChat({ projectName, onChoose }: EmptyChatProps) {
  const { t } = useI18n();
  // The top padding shrinks with the container: at 16px per rem, a height of 500px gives 20px, and
  // 600px gives 108px.
  return (
    <div className="flex flex-col gap-6 pt-[clamp(0px,100cqh-30rem,18cqh)]">
      <div>
        <h2 className="text-hero font-semibold text-balance">{t('chatView.emptyTitle')}</h2>
        <p className="mt-1 text-ui text-muted-foreground">
          {projectName ? t('chatView.emptyProject', { project: projectName }) : t('chatView.emptyNoProject')}
        </p>
      </div>
      <SuggestedTasks onChoose={onChoose} />
    </div>
  );
}

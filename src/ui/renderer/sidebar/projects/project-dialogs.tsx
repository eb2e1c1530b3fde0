/*
 * Mounts the dialog for removing a project and the one for confirming a folder that came with
 * warnings. Each is driven from outside: the removal hook supplies a prompt, and the adding
 * service holds a pending folder, so a dialog is open exactly while its source is not null.
 * Buttons only call back into those sources.
 */
import { useState, useSyncExternalStore } from 'react';
import { useI18n } from '../../i18n-provider.tsx';
import { Button } from '../../kit/button.tsx';
import { Dialog, DialogContent } from '../../kit/dialog.tsx';
import { useWindowService } from '../../shell/window-services.ts';
import { useProjectPreferences } from './project-preferences.ts';
import { useProjectRemoval } from './project-removal.ts';
import { RemoveProjectDialog } from './remove-project-dialog.tsx';

// What the window asks before it opens a project or lets one go.
export default function ProjectDialogs() {
  const { prompt, confirm, cancel } = useProjectRemoval();
  const { projectName } = useProjectPreferences();
  // Null while there is no prompt, so the hook hands back the previous name; before the first
  // prompt the dialog gets an empty string.
  const name = useLast(prompt && projectName(prompt.project));
  return (
    <>
      <RemoveProjectDialog prompt={prompt} name={name ?? ''} onConfirm={() => void confirm()} onCancel={cancel} />
      <AddProjectDialog />
    </>
  );
}

function AddProjectDialog() {
  const { t } = useI18n();
  const adding = useWindowService('projectAdding');
  const { confirmPending } = useWindowService('projectCommands');
  const pending = useSyncExternalStore(adding.subscribe, adding.getSnapshot);
  const shown = useLast(pending);
  // Only closing is acted on here, since opening follows from the pending folder. The confirm
  // button doesn't close the dialog itself either: that happens once the pending folder becomes
  // null.
  return (
    <Dialog open={pending !== null} onOpenChange={(open) => !open && adding.cancelPendingFolder()}>
      <DialogContent
        data-testid="add-project-dialog"
        title={t('sidebar.addProjectWarningTitle')}
        description={shown?.path}
        footer={
          <>
            <Button variant="secondary" size="sm" onClick={adding.cancelPendingFolder}>
              {t('sidebar.removeProjectCancel')}
            </Button>
            <Button size="sm" data-testid="add-project-confirm" onClick={() => void confirmPending()}>
              {t('sidebar.addProjectConfirm')}
            </Button>
          </>
        }
      >
        <ul className="flex list-disc flex-col gap-1 pl-5 text-ui marker:text-muted-foreground">
          {shown?.warnings.map((warning) => (
            <li key={warning}>{warning}</li>
          ))}
        </ul>
      </DialogContent>
    </Dialog>
  );
}

/** A dialog keeps its text while it closes. */
function useLast<T>(value: T | null): T | null {
  const [last, setLast] = useState(value);
  // Setting state while rendering makes React render again at once, and the comparison stops that
  // from looping. It compares by identity, so a source must return the same object until something
  // changes.
  if (value !== null && value !== last) setLast(value);
  return value ?? last;
}

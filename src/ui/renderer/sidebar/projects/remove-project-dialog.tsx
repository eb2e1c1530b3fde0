/*
 * Shows a removal prompt as a dialog that is open exactly while prompt is not null. It keeps no
 * state of its own: the buttons call back, and the owner closes the dialog by clearing the prompt.
 * The body turns the prompt's counts into a list of losses, a note on sessions that are kept and a
 * line on the limit of undo.
 */
import { useRef } from 'react';
import { useI18n } from '../../i18n-provider.tsx';
import { Button } from '../../kit/button.tsx';
import { Dialog, DialogContent } from '../../kit/dialog.tsx';
import type { RemovalPrompt } from './project-removal.ts';

interface RemoveProjectDialogProps {
  prompt: RemovalPrompt | null;
  name: string;
  onConfirm: () => void;
  onCancel: () => void;
}

// Says what ends with a project before it is taken out of the window.
export function RemoveProjectDialog({ prompt, name, onConfirm, onCancel }: RemoveProjectDialogProps) {
  const { t } = useI18n();
  const cancel = useRef<HTMLButtonElement>(null);
  // onOpenChange passes on only a change to closed, so dismissing the dialog in any other way
  // counts as a cancel too. The body needs a prompt to destructure and is left out without one.
  return (
    <Dialog open={prompt !== null} onOpenChange={(open) => !open && onCancel()}>
      <DialogContent
        data-testid="remove-project-dialog"
        title={t('sidebar.removeProjectTitle', { name })}
        description={t('sidebar.removeProjectDescription')}
        onOpenAutoFocus={(event) => {
          // Stops the dialog from placing the focus itself. Cancel gets it instead, so pressing
          // Enter right after opening does not remove the project.
          event.preventDefault();
          cancel.current?.focus();
        }}
        footer={
          <>
            <Button ref={cancel} variant="secondary" size="sm" data-testid="remove-project-cancel" onClick={onCancel}>
              {t('sidebar.removeProjectCancel')}
            </Button>
            <Button variant="destructive" size="sm" data-testid="remove-project-confirm" onClick={onConfirm}>
              {t('sidebar.removeProjectConfirm')}
            </Button>
          </>
        }
      >
        {prompt && <Effects prompt={prompt} />}
      </DialogContent>
    </Dialog>
  );
}

function Effects({ prompt: { counts, closingTerminals, closingTabs } }: { prompt: RemovalPrompt }) {
  const { t } = useI18n();
  // The order here is the order on screen. The first item of each entry serves as React key and as
  // the end of the test id.
  const losses = [
    ['closingTerminals', closingTerminals, 'sidebar.removeProjectLosesTerminals'],
    ['streamingSessions', counts.streamingSessions, 'sidebar.removeProjectLosesTurns'],
    ['closingTabs', closingTabs, 'sidebar.removeProjectLosesSurfaces'],
    ['pathGrants', counts.pathGrants, 'sidebar.removeProjectLosesGrants'],
    ['routines', counts.routines, 'sidebar.removeProjectLosesRoutines'],
  ] as const;
  // Zero counts are dropped: 2 terminals, 0 streaming sessions and 1 routine give two lines. When
  // nothing is left, the list element is omitted as well.
  const shown = losses.filter(([, count]) => count > 0);
  return (
    <div className="flex flex-col gap-3 text-ui">
      {shown.length > 0 && (
        <ul
          data-testid="remove-project-losses"
          className="flex list-disc flex-col gap-1 pl-5 marker:text-muted-foreground"
        >
          {shown.map(([key, count, text]) => (
            <li key={key} data-testid={`remove-project-loss-${key}`}>
              {t(text, { count })}
            </li>
          ))}
        </ul>
      )}
      {counts.detachableSessions > 0 && (
        <div data-testid="remove-project-keeps">
          <p className="font-medium">{t('sidebar.removeProjectKeepsHeading')}</p>
          <p className="text-muted-foreground">
            {t('sidebar.removeProjectKeepsSessions', { count: counts.detachableSessions })}
          </p>
        </div>
      )}
      <p data-testid="remove-project-undo-limit" className="text-meta text-muted-foreground">
        {t('sidebar.removeProjectUndoLimit')}
      </p>
    </div>
  );
}

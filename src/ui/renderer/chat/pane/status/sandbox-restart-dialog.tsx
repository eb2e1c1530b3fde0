/*
 * Asks whether to relaunch the application now or later. The parent owns the open flag, and
 * closing goes through one handler that also clears an old problem. A relaunch request locks the
 * dialog until it is answered; a failure leaves it open with the formatted error, so the user can
 * try again.
 */
import { useState } from 'react';
import { formatIpcError } from '../../../format-ipc-error.ts';
import { useI18n } from '../../../i18n-provider.tsx';
import { Button } from '../../../kit/button.tsx';
import { Dialog, DialogContent } from '../../../kit/dialog.tsx';
import { useWindowService } from '../../../shell/window-services.ts';

interface SandboxRestartDialogProps {
  open: boolean;
  onOpenChange: (open: boolean) => void;
}

/** The sandbox is laid around the application when it starts: a change waits for that. */
export function SandboxRestartDialog({ open, onOpenChange }: SandboxRestartDialogProps) {
  const { t } = useI18n();
  const api = useWindowService('api');
  const [isRestarting, setIsRestarting] = useState(false);
  const [problem, setProblem] = useState<string>();
  const change = (next: boolean) => {
    // The dialog's own requests to close arrive here too, so disabling the two buttons would not
    // be enough to hold it open during a relaunch.
    if (isRestarting) return;
    setProblem(undefined);
    onOpenChange(next);
  };
  const restart = async () => {
    setIsRestarting(true);
    setProblem(undefined);
    // Turns a rejected call into the same shape as a refusal. One check below then handles both,
    // and isRestarting is reset in either case.
    const answer = await api.relaunchApp().catch(() => ({ ok: false as const, error: 'relaunch-failed' }));
    setIsRestarting(false);
    if (!answer.ok) setProblem(formatIpcError(answer.error));
  };
  return (
    <Dialog open={open} onOpenChange={change}>
      <DialogContent
        title={t('permissionsTab.sandboxRestartTitle')}
        description={t('permissionsTab.sandboxRestartDescription')}
        footer={
          <>
            <Button variant="outline" size="sm" disabled={isRestarting} onClick={() => change(false)}>
              {t('permissionsTab.sandboxRestartLater')}
            </Button>
            <Button size="sm" disabled={isRestarting} onClick={() => void restart()}>
              {t('permissionsTab.sandboxRestartNow')}
            </Button>
          </>
        }
      >
        {problem && (
          <p role="alert" className="text-ui">
            {problem}
          </p>
        )}
      </DialogContent>
    </Dialog>
  );
}

/*
 * Lets the user choose what to restore and waits for the owner to do it. The choice goes out
 * through one callback, and until its promise settles the dialog can neither start a second
 * restore nor be dismissed. Whether it is open is up to the owner, also after a restore has
 * succeeded.
 */
import { useState } from 'react';
import type { RewindMode } from '../../../../../contract/types/chat.ts';
import { CODE_CHECKPOINT_LIMITS } from '../../../../../shared/code-checkpoint-limits.ts';
import { useI18n } from '../../../i18n-provider.tsx';
import { Button } from '../../../kit/button.tsx';
import { Dialog, DialogContent } from '../../../kit/dialog.tsx';

/**
 * Limits are kept in bytes and shown in MiB: 5,242,880 bytes read as 5.
 */
const MIB = 1024 * 1024;

interface CodeRewindDialogProps {
  open: boolean;
  onCancel: () => void;
  onRestore: (mode: RewindMode) => Promise<unknown>;
}

/** Going back to a message: with the conversation, the files or both. */
export function CodeRewindDialog({ open, onCancel, onRestore }: CodeRewindDialogProps) {
  const { t } = useI18n();
  const [isBusy, setIsBusy] = useState(false);
  const { maxSessionTurns: turns, maxStorageBytes, maxFileBytes } = CODE_CHECKPOINT_LIMITS;
  const restore = async (mode: RewindMode) => {
    // Set before the wait begins, so the buttons are disabled while the restore runs.
    setIsBusy(true);
    try {
      await onRestore(mode);
    } finally {
      // Runs after a failure too; otherwise the dialog would stay locked and no other choice could
      // be tried.
      setIsBusy(false);
    }
  };
  // A request to close is ignored while busy, which covers the ways out that the disabled buttons
  // do not.
  return (
    <Dialog open={open} onOpenChange={(isOpen) => !isOpen && !isBusy && onCancel()}>
      <DialogContent
        data-testid="code-rewind-dialog"
        title={t('codeRewind.title')}
        description={t('codeRewind.description')}
      >
        <p className="text-meta text-muted-foreground">
          {t('codeRewind.limits', { turns, storage: maxStorageBytes / MIB, file: maxFileBytes / MIB })}
        </p>
        <div className="flex flex-col gap-2">
          {(['conversation', 'code', 'both'] as const).map((mode) => (
            <Button
              key={mode}
              size="sm"
              variant={mode === 'conversation' ? 'default' : 'outline'}
              disabled={isBusy}
              onClick={() => void restore(mode)}
            >
              {t(`codeRewind.${mode}`)}
            </Button>
          ))}
          <Button size="sm" variant="ghost" disabled={isBusy} onClick={onCancel}>
            {t('codeRewind.cancel')}
          </Button>
        </div>
      </DialogContent>
    </Dialog>
  );
}

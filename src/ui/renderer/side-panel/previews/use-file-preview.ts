import { useEffect, useState } from 'react';
import type { QorNamespace } from '../../../../bridge/globals.ts';
import type { FilePreview } from '../../../../contract/types/preview.ts';

interface Reading {
  path: string;
  preview: FilePreview;
}

/** What is in a file, as far as it can be shown. What was read stays on screen while it is read again. */
export function useFilePreview(path: string, isRead = true) {
  const [reading, setReading] = useState<Reading>();
  const [attempt, setAttempt] = useState(0);
  const [isReading, setIsReading] = useState(isRead);
  useEffect(() => {
    if (!isRead) return undefined;
    let isWanted = true;
    const { preview } = (globalThis as unknown as { qor: Pick<QorNamespace, 'preview'> }).qor;
    void preview
      .readFile(path)
      .catch((): FilePreview => ({ ok: false, error: 'read-failed' }))
      .then((answer) => {
        if (!isWanted) return;
        setReading({ path, preview: answer });
        setIsReading(false);
      });
    return () => {
      isWanted = false;
    };
  }, [path, attempt, isRead]);
  const reload = () => {
    setIsReading(true);
    setAttempt((count) => count + 1);
  };
  return { preview: reading?.path === path ? reading.preview : undefined, isReading, reload };
}

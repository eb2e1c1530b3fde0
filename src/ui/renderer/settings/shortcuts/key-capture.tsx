import { useEffect } from 'react';
import type { ShortcutPlatform } from '../../../../shared/shortcuts.ts';
import { captureShortcut } from '../../../../shared/shortcuts/key-press.ts';
import { setShortcutCapture } from '../../hooks/shortcut-store.ts';
import { useI18n } from '../../i18n-provider.tsx';

interface KeyCaptureProps {
  label: string;
  platform: ShortcutPlatform;
  /** Nothing for keys that no shortcut can have. */
  onKeys: (accelerator: string | undefined) => void;
  onCancel: () => void;
}

/** Waits for the keys that are to be a shortcut. Meanwhile no shortcut of the window does anything. */
export function KeyCapture({ label, platform, onKeys, onCancel }: KeyCaptureProps) {
  const { t } = useI18n();
  useEffect(() => {
    setShortcutCapture(true);
    return () => setShortcutCapture(false);
  }, []);
  return (
    <button
      type="button"
      autoFocus
      aria-label={`${label}: ${t('shortcutsTab.pressKeys')}`}
      className="h-8 rounded-control border border-ring px-2.5 text-ui"
      onBlur={onCancel}
      onKeyDown={(event) => {
        if (event.key === 'Tab') return; // the way out for who uses the keyboard alone
        event.preventDefault();
        event.stopPropagation();
        if (event.key === 'Escape') return onCancel();
        const captured = captureShortcut(event.nativeEvent, platform);
        if (captured.kind !== 'pending') onKeys(captured.kind === 'accelerator' ? captured.accelerator : undefined);
      }}
    >
      {t('shortcutsTab.pressKeys')}
    </button>
  );
}

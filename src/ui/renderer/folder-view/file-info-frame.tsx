/*
 * Lays out the name, kind and known facts of a file, with an optional reason for the missing
 * preview and room below for the caller's buttons. Sizes and reasons are put into words here,
 * while dates and the location arrive as finished text. A fact the caller leaves out takes no
 * space in the list.
 */
import type { ReactNode } from 'react';
import { useI18n } from '../i18n-provider.tsx';
import { cn } from '../kit/class-names.ts';
import { formatBytes } from '../kit/format-bytes.ts';
import { Icon, type IconName } from '../kit/icon.tsx';

export interface FileInfoFrameProps {
  name: string;
  kindLabel: string;
  icon: IconName;
  /** Why the file is not previewed: "too-large", "binary-file", or anything else for a format that cannot be. */
  reason?: string;
  size?: number;
  modified?: string;
  created?: string;
  location?: string;
  children?: ReactNode;
}

// What is known of a file that is not shown itself.
export function FileInfoFrame(props: FileInfoFrameProps) {
  const { name, kindLabel, icon, reason, size, modified, created, location, children } = props;
  const { t, locale } = useI18n();
  // A value that is false, undefined or empty gets no row. The size is compared with undefined, so
  // a file of 0 bytes still shows one. The constant names keep the text keys literal: 'Size'
  // becomes folderView.infoSize.
  const facts = [
    ['Size', size !== undefined && sizeText(size)],
    ['Modified', modified],
    ['Created', created],
    ['Location', location && <span className="font-mono text-meta">{location}</span>],
  ] as const;
  return (
    <div data-testid="file-info" className="mx-auto flex w-full max-w-[26rem] flex-col gap-4 p-4">
      <header className="flex flex-col items-center gap-1 text-center">
        <Icon name={icon} className="size-8! text-muted-foreground" strokeWidth={1.25} />
        <h3 title={name} className="max-w-full text-read font-semibold wrap-anywhere">
          {name}
        </h3>
        <p className="text-meta text-muted-foreground">{kindLabel}</p>
      </header>
      {reason && (
        <p
          role="note"
          data-testid="file-info-reason"
          data-reason={reason}
          className={cn(
            'rounded-control border px-3 py-2 text-ui text-pretty',
            reason === 'too-large' || reason === 'binary-file'
              ? 'border-warning/25 bg-warning/8'
              : 'border-border-subtle bg-muted/40',
          )}
        >
          {reasonText()}
        </p>
      )}
      <dl className="grid grid-cols-[auto_1fr] gap-x-4 gap-y-1 text-ui">
        {facts.map(
          ([fact, value]) =>
            value && (
              <div key={fact} className="contents">
                <dt className="text-muted-foreground">{t(`folderView.info${fact}`)}</dt>
                <dd className="min-w-0 wrap-anywhere" data-selectable="">
                  {value}
                </dd>
              </div>
            ),
        )}
      </dl>
      {children}
    </div>
  );

  // Gives the short form and the exact count together; 1536 bytes are counted as 1,536 in an
  // English locale.
  function sizeText(bytes: number): string {
    return t('folderView.infoSizeValue', { size: formatBytes(bytes), bytes: bytes.toLocaleString(locale) });
  }

  // Called only when there is a reason. A size that is not known needs its own text, as the usual
  // one for large files names the size.
  function reasonText(): string {
    if (reason === 'binary-file') return t('folderView.reasonBinary');
    if (reason !== 'too-large') return t('folderView.reasonUnsupported');
    return size === undefined
      ? t('chatPreviewRail.fileErrorTooLarge')
      : t('folderView.reasonTooLarge', { size: formatBytes(size) });
  }
}

/*
 * Draws the bar above a previewed file: icon, name, folder, and buttons to open, copy and reload.
 * The props decide what is copied and whether the open and reload buttons appear; for opening, the
 * path must also pass `isOpenableFile`. The bar shows no errors itself but hands a failed opening
 * to `onOpenError`.
 */
import { extensionOf } from '../../../../shared/preview-formats.ts';
import { isOpenableFile } from '../../../../shared/openable-files.ts';
import { splitPath } from '../../chat/transcript/changes/file-name.tsx';
import { useCopyToClipboard } from '../../hooks/use-copy-to-clipboard.ts';
import { useI18n } from '../../i18n-provider.tsx';
import { Button } from '../../kit/button.tsx';
import { Icon, type IconName } from '../../kit/icon.tsx';
import { Spinner } from '../../kit/spinner.tsx';
import { openInDefaultApp } from './open-in-app.ts';

const ICONS: readonly [names: RegExp, icon: IconName][] = [
  [/^(?:xlsx|xls|ods|csv|tsv)$/, 'table'],
  [/^pptx$/, 'presentation'],
  [/^(?:png|jpg|jpeg|gif|webp|svg)$/, 'image'],
  [/^(?:tsx?|jsx?|css|html|json|py|rs|go)$/, 'code'],
];

export function documentIcon(path: string): IconName {
  const extension = extensionOf(path);
  if (extension === undefined) return 'file';
  // An extension that no pattern matches, such as `pdf`, gives `document`, while `file` is kept
  // for paths without an extension.
  return ICONS.find(([names]) => names.test(extension))?.[1] ?? 'document';
}

export interface DocumentPreviewHeaderProps {
  path: string;
  workspaceRoot?: string | undefined;
  /**
   * Falls back to the path. With other text here `copyContent` is needed too, as the label follows
   * that flag and not the value.
   */
  copyValue?: string;
  /** The button copies what the file says, not where it lies. */
  copyContent?: boolean;
  canOpenExternal?: boolean;
  /**
   * Without it the header has no reload button.
   */
  onReload?: (() => void) | undefined;
  /** The code of the refusal; nothing when there was no answer. */
  onOpenError?: (error?: string) => void;
  refreshing?: boolean;
}

export function DocumentPreviewHeader(props: DocumentPreviewHeaderProps) {
  const { path, workspaceRoot, copyValue = path, copyContent = false, canOpenExternal = true } = props;
  const { onReload, onOpenError, refreshing = false } = props;
  const { t } = useI18n();
  const { copied, copy } = useCopyToClipboard();
  const { folder, name } = splitPath(path);
  // `copied` is tested first, so the confirmation replaces either label.
  const copyLabel = copied ? 'copied' : copyContent ? 'copy' : 'copyPath';
  // Both ways to fail end in `onOpenError`, so a rejected call is handled here and the click can
  // drop the promise with `void`.
  const open = () =>
    openInDefaultApp(path).then(
      (answer) => {
        if (!answer.ok) onOpenError?.(answer.error);
      },
      () => onOpenError?.(),
    );
  return (
    <header
      data-testid="document-preview-header"
      className="flex h-11 shrink-0 items-center gap-2 border-b border-border-subtle pr-2 pl-3"
    >
      <Icon name={documentIcon(path)} className="text-muted-foreground" />
      <div className="min-w-0 flex-1">
        <h3 title={name} className="truncate text-ui font-medium">
          {name}
        </h3>
        <p
          data-testid="preview-document-path"
          title={path}
          className="truncate font-mono text-meta text-muted-foreground"
        >
          {folderBelow(workspaceRoot, folder)}
        </p>
      </div>
      {canOpenExternal && isOpenableFile(path) && (
        <HeaderButton icon="external" label={t('chatPreviewRail.openDefaultApp')} onClick={() => void open()} />
      )}
      <HeaderButton
        icon={copied ? 'check' : 'copy'}
        label={t(`chatPreviewRail.${copyLabel}`)}
        onClick={() => void copy(copyValue)}
      />
      {onReload && (
        <HeaderButton icon="refresh" label={t('chatPreviewRail.tableReload')} onClick={onReload} isBusy={refreshing} />
      )}
    </header>
  );
}

interface HeaderButtonProps {
  icon: IconName;
  label: string;
  onClick: () => void;
  isBusy?: boolean;
}

/**
 * While busy it is disabled, so a further click cannot start the same action again.
 */
function HeaderButton({ icon, label, onClick, isBusy = false }: HeaderButtonProps) {
  return (
    <Button
      variant="ghost"
      className="size-7! px-0! text-muted-foreground hover:text-foreground"
      aria-label={label}
      title={label}
      disabled={isBusy}
      onClick={onClick}
    >
      {isBusy ? <Spinner /> : <Icon name={icon} />}
    </Button>
  );
}

/** A file directly in its project has no folder to name. */
function folderBelow(root: string | undefined, folder: string): string {
  // The closing slash keeps `/work/app2/` from counting as below `/work/app`. A root `C:\work\app`
  // becomes `C:/work/app/`, so the folder `C:/work/app/src/` is cut to `src/`.
  const base = root && `${root.replaceAll('\\', '/').replace(/\/$/, '')}/`;
  const below = base && folder.startsWith(base) ? folder.slice(base.length) : folder;
  // Drops the last slash, `src/` to `src`; the lookbehind leaves a lone `/` as it is.
  return below.replace(/(?<=.)\/$/, '');
}

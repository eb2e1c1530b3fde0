/*
 * Draws one tool call in the transcript, choosing its form from the status and the result. A
 * shortened result and a cut write get cards in place of the row; other calls get a header that
 * folds out their input and result, with live output, previews, diffs and products below it.
 * `ToolRow` makes the choice and hands the diffs and products to `PlainToolRow` as children, so
 * they stay visible while the details are folded. Whether the call ended on screen is followed
 * here too, and passed down to let a fresh page open by itself.
 */
import { memo, type ReactNode, use, useMemo, useState } from 'react';
import type { PermissionReviewEntry, ToolRow as Tool } from '../../../../../shared/transcript-entries.ts';
import { type I18n, useI18n } from '../../../i18n-provider.tsx';
import { cn } from '../../../kit/class-names.ts';
import { durationUnits, formatDuration } from '../../../kit/format-duration.ts';
import { Icon } from '../../../kit/icon.tsx';
import { Spinner } from '../../../kit/spinner.tsx';
import { useSlots } from '../../../shell/slot-lists.ts';
import { fileEditFromTool } from '../changes/file-edit.ts';
import { FileEditDiff } from '../changes/file-edit-diff.tsx';
import { splitPath } from '../changes/file-name.tsx';
import type { SandboxMode } from '../terminal-observation.ts';
import { PreviewTargetContext } from '../transcript-context.ts';
import { CompactedToolResult, isCompactedResult } from './compacted-tool-result.tsx';
import { DocumentToolLink } from './document-tool-link.tsx';
import { HtmlPreviewCard, htmlPageOf, needsScripts } from './html-preview-card.tsx';
import { PermissionReviewStatusCard } from './permission-review-card.tsx';
import { RunningDuration } from './running-duration.tsx';
import { cutMiddle, toolDisplayName, toolFile, toolIcon, toolTarget } from './tool-names.ts';
import { ToolPayloadBox } from './tool-payload-box.tsx';
import { liveOutputTail } from './tool-text.ts';
import { keptWriteOf, WriteDiffCard } from './write-diff-card.tsx';

/**
 * Without a `sessionId` the kept originals cannot be asked for, so the cards that need them are
 * left out and the plain row shows what `result` holds.
 */
export interface ToolRowProps {
  tool: Tool;
  sessionId?: string | undefined;
  review?: PermissionReviewEntry | undefined;
  sandbox?: SandboxMode | undefined;
}

// One call of a tool: what it was, how it went, and what it left behind.
export const ToolRow = memo(function ToolRow({ tool, sessionId, review, sandbox }: ToolRowProps) {
  const { t } = useI18n();
  const { toolUseId, name, status, input, result } = tool;
  // Hooks come before the early returns below: React needs the same ones in the same order on each
  // render, whichever form the call takes.
  const justFinished = useJustFinished(tool);
  const edit = useMemo(() => fileEditFromTool(tool), [tool]);
  // Stays undefined while the call runs and after an error or a cancel, so no card of a kept write
  // appears then.
  const write = sessionId && status === 'done' ? keptWriteOf(name, input, result) : undefined;
  const reviewCard = review && (
    <PermissionReviewStatusCard entry={review} variant="attached" isOver={status !== 'running'} />
  );

  // Here `result` is a notice in place of the output, so the card gets it along with the ids
  // needed to fetch the original. Failed and cancelled calls take this path too, unlike the write
  // card.
  if (sessionId && status !== 'running' && isCompactedResult(result)) {
    const toolName = toolDisplayName(name, input, t);
    return (
      <>
        <CompactedToolResult {...{ toolUseId, toolName, input, sessionId }} compactedResultText={result} />
        {reviewCard}
      </>
    );
  }
  // A cut write is shown by its card alone. One that is not cut falls through and gets the same
  // card below a normal row.
  if (sessionId && write?.truncated) {
    return (
      <>
        <WriteDiffCard {...{ write, sessionId, toolUseId }} />
        {reviewCard}
      </>
    );
  }
  return (
    <PlainToolRow {...{ tool, sessionId, sandbox, reviewCard }} namesTarget={!edit && !write}>
      {write && sessionId && <WriteDiffCard {...{ write, sessionId, toolUseId }} />}
      {edit && <FileEditDiff data={edit} />}
      {status === 'done' && <ToolProduct tool={tool} sessionId={sessionId} justFinished={justFinished} />}
    </PlainToolRow>
  );
});

/** Whether the call ended while it was shown, not before. */
function useJustFinished({ toolUseId, status }: Tool): boolean {
  // A call that is already done when first mounted starts with `justFinished` false, which keeps
  // history from opening windows.
  const [seen, setSeen] = useState({ toolUseId, status, justFinished: false });
  if (seen.toolUseId !== toolUseId || seen.status !== status) {
    const wasRunning = seen.toolUseId === toolUseId && seen.status === 'running';
    // Setting state during render makes React run this component again at once, before its
    // children; the stored pair then matches, so it does not loop. Running to done under one id
    // gives true; running to error, or a switch to another id, gives false. The answer then holds
    // until the id or the status changes.
    setSeen({ toolUseId, status, justFinished: wasRunning && status === 'done' });
  }
  return seen.justFinished;
}

interface PlainToolRowProps extends Omit<ToolRowProps, 'review'> {
  reviewCard: ReactNode;
  /** Unless a card below the row names it. */
  namesTarget: boolean;
  children: ReactNode;
}

function PlainToolRow({ tool, sessionId, sandbox, reviewCard, namesTarget, children }: PlainToolRowProps) {
  const { t, locale } = useI18n();
  // Lives as long as this row is mounted, so opened details survive the end of the call, but not a
  // change to one of the cards that replace the row.
  const [isOpen, setIsOpen] = useState(false);
  const { name, status, input, result, startedAt, durationMs, browserPreview } = tool;
  const running = status === 'running';
  // A cancelled call is neither running nor failed: it gets its own status text, and its result
  // keeps the normal label and colour.
  const failed = status === 'error';
  return (
    <div className="@container min-w-0">
      {/* The button in it serves the keyboard; its click arrives here too. */}
      <div
        data-testid="tool-row-header"
        onClick={() => setIsOpen(!isOpen)}
        className="group/tool flex min-h-8 min-w-0 items-center gap-2 rounded-control px-1 text-meta text-muted-foreground hover:bg-accent/60"
      >
        <button
          type="button"
          aria-expanded={isOpen}
          className="flex max-w-3/4 shrink-0 items-center gap-2 rounded-control text-left"
        >
          <Icon name={toolIcon(tool)} />
          <span className="truncate text-ui font-medium text-foreground">{toolDisplayName(name, input, t)}</span>
          <SourceBadge tool={tool} />
          {sandbox && <SandboxBadge mode={sandbox} />}
        </button>
        {namesTarget && <ToolTarget tool={tool} />}
        <span className="ml-auto flex shrink-0 items-center gap-2 pl-1">
          {reviewCard}
          {running ? <Spinner size={12} /> : <StatusBadge status={status} />}
          {running && startedAt !== undefined && <RunningDuration startedAt={startedAt} />}
          {!running && durationMs !== undefined && (
            <span className="tabular-nums">{formatDuration(durationMs, durationUnits(locale))}</span>
          )}
          <Icon name={isOpen ? 'chevronDown' : 'chevronRight'} className="size-3.5!" />
        </span>
      </div>
      <div className="flex flex-col gap-2 pl-7 not-empty:pb-2">
        {running && <LiveOutput output={tool.liveOutput} />}
        {status === 'done' && isImagePreview(browserPreview) && (
          <img
            data-testid="tool-browser-preview"
            src={browserPreview.dataUrl}
            width={browserPreview.width}
            height={browserPreview.height}
            alt=""
            className="h-auto max-w-full self-start rounded-code border border-border"
          />
        )}
        <DocumentToolLink name={name} result={result} sessionId={sessionId} failed={failed} />
        {children}
        {isOpen && (
          <div className="flex flex-col gap-1 text-meta text-muted-foreground">
            <span>{t('toolGroupCard.input')}</span>
            <ToolPayloadBox value={input ?? {}} />
            {result !== undefined && (
              <>
                <span>{failed ? t('toolGroupCard.error') : t('toolGroupCard.result')}</span>
                <ToolPayloadBox value={result} isError={failed} />
              </>
            )}
          </div>
        )}
      </div>
    </div>
  );
}

/** What a finished call made for the user to see: a page, or what another feature draws for it. */
function ToolProduct({ tool, sessionId, justFinished }: ToolRowProps & { justFinished: boolean }) {
  // The first view whose `match` accepts the call wins. Its key is the call's id, so another call
  // in this place starts with fresh state.
  const slot = useSlots('toolViews').find(({ match }) => match(tool));
  // The result is parsed again when the `tool` object changes, not on each render of the row;
  // other tools are passed over by name.
  const page = useMemo(() => (tool.name === 'render_html' ? htmlPageOf(tool.result) : undefined), [tool]);
  return (
    <>
      {page && (
        <HtmlPreviewCard
          payload={page}
          requiresScripts={needsScripts(page.html)}
          autoOpen={justFinished}
          autoOpenKey={tool.toolUseId}
        />
      )}
      {slot && <slot.view key={tool.toolUseId} tool={tool} sessionId={sessionId} />}
    </>
  );
}

/**
 * The address goes straight into an image's `src`, so it must be embedded PNG, JPEG or WebP data;
 * a web address or an SVG is not drawn. A width or height of zero fails as well.
 */
const isImagePreview = (preview: Tool['browserPreview']): preview is NonNullable<Tool['browserPreview']> =>
  preview !== undefined &&
  /^data:image\/(?:png|jpeg|webp);base64,/.test(preview.dataUrl) &&
  preview.width > 0 &&
  preview.height > 0;

function ToolTarget({ tool: { toolUseId, name, input, status } }: { tool: Tool }) {
  const { t } = useI18n();
  const onPreviewTarget = use(PreviewTargetContext);
  const target = toolTarget(input);
  const look = 'min-w-0 truncate font-mono';
  const path = toolFile(name, input);
  // The target is a link when three things hold: the tool is one of those that work on a file, the
  // surroundings offer a preview, and the call is done. A running or failed call shows plain text.
  if (!path || !onPreviewTarget || status !== 'done') return <span className={look}>{cutMiddle(target)}</span>;
  // The tooltip and the preview get the whole path, while the label is cut in the middle.
  return (
    <button
      type="button"
      title={t('toolGroupCard.openPath', { path })}
      className={cn(look, 'rounded-code text-left hover:text-foreground hover:underline')}
      onClick={(event) => {
        // Without this the click would go on to the header and open or close the details as well.
        event.stopPropagation();
        onPreviewTarget({
          id: `file:${toolUseId}`,
          kind: 'file',
          path,
          title: splitPath(path).name,
          sourceLabel: name,
          createdOrder: 0,
          canOpenExternal: false,
        });
      }}
    >
      {cutMiddle(target)}
    </button>
  );
}

const badge = 'max-w-40 truncate rounded-code border border-border px-1 text-tiny';

function SourceBadge({ tool: { source, category, pluginId, mcpServerId } }: { tool: Tool }) {
  const { t } = useI18n();
  // The plugin's id comes first, then the server's, then the general source. A built-in tool with
  // neither id gets no badge.
  const label = pluginId ?? mcpServerId ?? (source === 'builtin' ? undefined : source);
  if (!label) return null;
  const title = category
    ? t('toolGroupCard.toolSourceWithCategoryTitle', { source: label, category })
    : t('toolGroupCard.toolSourceTitle', { source: label });
  return (
    <span data-testid="tool-source" title={title} className={badge}>
      {label}
    </span>
  );
}

/**
 * `mode` is part of two translation keys, so a new mode needs a text under both prefixes.
 */
function SandboxBadge({ mode }: { mode: SandboxMode }) {
  const { t } = useI18n();
  return (
    <span
      data-testid="tool-sandbox"
      data-sandbox-mode={mode}
      title={t(`terminalObservation.sandbox.${mode}`)}
      className={cn(badge, mode === 'unconfined' ? 'text-primary' : 'text-agent')}
    >
      {t(`toolGroupCard.sandbox.${mode}`)}
    </span>
  );
}

function StatusBadge({ status }: { status: Tool['status'] }) {
  const { t } = useI18n();
  return (
    <span data-testid="tool-status" className={status === 'error' ? 'text-destructive' : undefined}>
      {statusText(status, t)}
    </span>
  );
}

/**
 * `running` does not come this far, since the row shows a spinner for it; what is left after the
 * two checks reads as done.
 */
function statusText(status: Tool['status'], t: I18n['t']): string {
  if (status === 'error') return t('toolGroupCard.failed');
  return status === 'cancelled' ? t('toolGroupCard.cancelled') : t('toolGroupCard.done');
}

/** Six lines high from the first line on, so that nothing below it moves. */
function LiveOutput({ output = '' }: { output?: string | undefined }) {
  // The tail is worked out from the whole output so far, not added to line by line, so a line that
  // the program wrote over later comes out right.
  const tail = useMemo(() => liveOutputTail(output), [output]);
  // A program that has printed nothing but blank lines gets no empty box.
  if (tail.length === 0) return null;
  return (
    <pre
      data-testid="tool-live-output"
      aria-live="off"
      className="flex h-[calc(6*var(--type-leading-dense)+0.75rem)] flex-col overflow-hidden rounded-code border border-code-border bg-code-bg px-2 py-1.5 font-mono text-meta text-code-fg"
    >
      {tail.map((line, index) => (
        <span key={index} className="min-h-(--type-leading-dense) truncate">
          {line}
        </span>
      ))}
    </pre>
  );
}

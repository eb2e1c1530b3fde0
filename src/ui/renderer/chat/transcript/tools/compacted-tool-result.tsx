/*
 * Shows a shortened tool result as one row with the tool's name, its first input and the original
 * size. A click fetches the full text from the host once and lists it by lines; collapsing keeps
 * the text for the next time. If the host has no text or the call fails, the row changes to a
 * notice without a button.
 */
import { useState } from 'react';
import { isRecord } from '../../../../../shared/is-record.ts';
import { useI18n } from '../../../i18n-provider.tsx';
import { requireQorApi } from '../../../qor-api.ts';
import { formatByteSize, formatToolValue, normalizeToolText } from './tool-text.ts';

const LABEL_CHARS = 48;
const SHOWN_LINES = 1000;

/** The host leaves such a line in place of a result that the model no longer gets whole. */
export const isCompactedResult = (result: string | undefined): result is string =>
  /^\[tool_result (?:truncated by host|stripped): /.test(result ?? '');

/**
 * Only the first entry of the input is named: a tool read with the input {path: 'a.ts', limit: 5}
 * becomes "read (path=a.ts)". An input that is no record, or is empty, leaves the bare name.
 */
function compactedLabel(toolName: string, input: unknown): string {
  const [first] = isRecord(input) ? Object.entries(input) : [];
  if (!first) return toolName;
  const [key, value] = first;
  const label = `${key}=${value === undefined || value === null ? '' : formatLabelValue(value)}`;
  // A label of 48 characters stays whole. One of 60 is cut to its first 45 and an ellipsis, 46 in
  // all.
  return `${toolName} (${label.length > LABEL_CHARS ? `${label.slice(0, LABEL_CHARS - 3)}…` : label})`;
}

const formatLabelValue = (value: unknown) => (typeof value === 'string' ? value : JSON.stringify(value));

export interface CompactedToolResultProps {
  toolUseId: string;
  toolName: string;
  input: unknown;
  compactedResultText: string;
  sessionId: string;
}

/**
 * Missing is final for as long as the component stays mounted, because its row offers nothing to
 * click.
 */
type State = 'collapsed' | 'loading' | 'expanded' | 'missing';

/** A result that only its stub is left of. The whole text is fetched when the user asks for it. */
export function CompactedToolResult(props: CompactedToolResultProps) {
  const { toolUseId, toolName, input, compactedResultText, sessionId } = props;
  const { t } = useI18n();
  const [state, setState] = useState<State>('collapsed');
  const [content, setContent] = useState<string>();
  const name = compactedLabel(toolName, input);
  // The size is read out of the stub's own text: "origLen=2048" gives 2048. When neither field is
  // there, size stays undefined and its span is empty.
  const bytes = /(?:origLen|originalBytes)=(\d+)/.exec(compactedResultText)?.[1];
  const size = bytes && `· ${formatByteSize(Number(bytes))}`;

  const expand = async () => {
    // The text was fetched before, so it is shown without another request. An empty string counts
    // as fetched too.
    if (content !== undefined) return setState('expanded');
    setState('loading');
    try {
      const answer = await requireQorApi().chatGetVerbatimToolResult(sessionId, toolUseId);
      // Content and state are set together after the wait, so the list is not drawn before its
      // text is there.
      setContent(answer?.content);
      setState(answer ? 'expanded' : 'missing');
    } catch (error) {
      console.warn('chatGetVerbatimToolResult failed:', error);
      // A failed call looks the same to the user as a text that no longer exists; only the console
      // tells them apart.
      setState('missing');
    }
  };
  const row =
    'flex min-h-8 w-full min-w-0 items-center gap-2 rounded-control px-1 text-left text-ui text-muted-foreground';

  if (state === 'missing') {
    return (
      <div className={row} title={t('compactedToolResult.missingTooltip')}>
        <span className="shrink-0">▸ 📦</span>
        <span className="truncate">{name}</span>
        <span className="shrink-0 text-meta">{size}</span>
        <span className="shrink-0 text-meta">· {t('compactedToolResult.originalLost')}</span>
        <span title={t('compactedToolResult.originalLostIconTooltip')}>ⓘ</span>
      </div>
    );
  }
  if (state !== 'expanded') {
    // The button is disabled while loading, which keeps a second click from starting a second
    // request.
    const isLoading = state === 'loading';
    return (
      <button type="button" className={`${row} hover:bg-accent/60`} disabled={isLoading} onClick={() => void expand()}>
        <span className="shrink-0">{isLoading ? '⋯' : '▶'} 📦</span>
        <span className="truncate">{name}</span>
        <span className="shrink-0 text-meta">{size}</span>
        <span className="ml-auto shrink-0 text-meta">
          {isLoading ? t('compactedToolResult.loading') : t('compactedToolResult.expandButton')}
        </span>
      </button>
    );
  }
  // All lines are counted, but at most 1,000 are drawn. A text of 1,200 lines says 1,200 in its
  // header, lists the first 1,000 and ends with a note on the limit.
  const lines = normalizeToolText(formatToolValue(content)).split('\n');
  return (
    <div>
      <button type="button" aria-expanded className={`${row} hover:bg-accent/60`} onClick={() => setState('collapsed')}>
        <span className="shrink-0">▼ 📦</span>
        <span className="truncate">{name}</span>
        <span className="shrink-0 text-meta">· {t('compactedToolResult.lineCount', { count: lines.length })}</span>
        <span className="ml-auto shrink-0 text-meta">{t('compactedToolResult.collapseButton')}</span>
      </button>
      <ol
        data-selectable=""
        tabIndex={0}
        className="focus-inside max-h-64 list-inside list-decimal overflow-auto rounded-code border border-code-border bg-code-bg px-3 py-2 font-mono text-meta"
      >
        {lines.slice(0, SHOWN_LINES).map((line, index) => (
          <li key={index} className="whitespace-pre marker:text-muted-foreground">
            {line}
          </li>
        ))}
        {lines.length > SHOWN_LINES && (
          <li className="list-none font-sans text-muted-foreground">
            {t('compactedToolResult.displayLimit', { limit: SHOWN_LINES })}
          </li>
        )}
      </ol>
    </div>
  );
}

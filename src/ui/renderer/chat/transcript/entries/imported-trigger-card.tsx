/*
 * Shows an imported turn as a card with a one-line heading and, if there is a summary, its full
 * text as Markdown.
 */
import { memo } from 'react';
import { parseStagedEnvelope } from '../../../../../shared/staged-origins.ts';
import type { ImportedTriggerEntry } from '../../../../../shared/transcript-entries.ts';
import { Markdown } from '../markdown/markdown.tsx';

/**
 * Cuts only the heading taken from the summary; a source from the envelope is shortened by CSS
 * alone.
 */
const HEADING_CHARS = 60;

/** A turn that a plugin, an app or a prompt started, not the user. */
export const ImportedTriggerCard = memo(function ImportedTriggerCard({ entry }: { entry: ImportedTriggerEntry }) {
  // The prompt itself is not shown: it is parsed just for its source, and the summary stands in
  // when that gives none.
  const { prompt, summary } = entry;
  return (
    <section className="min-w-0 rounded-card border border-border-subtle bg-card px-3 py-2">
      <h3 className="flex items-baseline gap-2 text-ui font-medium">
        <span aria-hidden="true" className="text-agent">
          ●
        </span>
        <span className="min-w-0 truncate">
          {parseStagedEnvelope(prompt)?.source ?? summary.slice(0, HEADING_CHARS)}
        </span>
      </h3>
      {summary && <Markdown text={summary} className="mt-1" />}
    </section>
  );
});

/*
 * Renders a text as Markdown and reports when the text and its Mermaid diagrams are drawn. The
 * text component holds one RenderedReport and passes it down by context, because the Markdown
 * renderer creates the blocks itself and takes no extra props for them. A diagram block hands the
 * report's expect on to its frame, and an effect of the text calls shown.
 */
import { type ComponentProps, createContext, type ReactNode, use, useEffect, useEffectEvent, useState } from 'react';
import type { Components } from 'react-markdown';
import { plainText } from '../../chat/transcript/markdown/code-highlight.tsx';
import { Markdown, safeComponents } from '../../chat/transcript/markdown/markdown.tsx';
import { DiagramFrame } from './diagram-frame.tsx';
import { RenderedReport } from './rendered-report.ts';
import type { TextDescriptor } from './text-descriptor.ts';

const ReportContext = createContext<RenderedReport | undefined>(undefined);
const Preformatted = safeComponents.pre as (props: PreProps) => ReactNode;

type PreProps = ComponentProps<'pre'> & { node?: { children: readonly unknown[] } };

function PreformattedOrDiagram(props: PreProps) {
  const report = use(ReportContext);
  // The first child of the block is read as its code element. Its className may be a list, one
  // string or missing; wrapping it and calling flat() turns each of these into one array to
  // search.
  const code = props.node?.children[0] as { properties?: { className?: unknown } } | undefined;
  if (![code?.properties?.className].flat().includes('language-mermaid')) return <Preformatted {...props} />;
  const source = plainText(code).replace(/\n$/, '');
  // Keyed by its source, so changed diagram code mounts a new frame and keeps no state of the old
  // one.
  return <DiagramFrame key={source} code={source} {...(report && { onPending: report.expect })} />;
}

// A document is read here, and leads nowhere.
const components: Components = {
  a: ({ children }) => <span className="underline underline-offset-3">{children}</span>,
  pre: PreformattedOrDiagram,
};

export interface MarkdownPreviewProps {
  descriptor: TextDescriptor;
  /** Called when the text and its diagrams are on screen. */
  onRendered?: () => void;
}

/** Another text starts over. */
export function MarkdownPreview(props: MarkdownPreviewProps) {
  return <MarkdownText key={props.descriptor.text} {...props} />;
}

function MarkdownText({ descriptor: { text }, onRendered }: MarkdownPreviewProps) {
  const [report] = useState(() => new RenderedReport());
  const tell = useEffectEvent(() => onRendered?.());
  useEffect(() => report.shown(() => tell()), [report]);
  return (
    <ReportContext value={report}>
      <div data-testid="chat-side-panel-markdown" className="min-h-0 flex-1 overflow-y-auto p-4">
        <Markdown text={text} components={components} />
      </div>
    </ReportContext>
  );
}

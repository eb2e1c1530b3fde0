/*
 * Draws a fenced block as a bar with its language and a copy button above the code. Language and
 * text are read from the syntax tree node, not from the rendered children, and go to the
 * highlighter. Until it returns a tree for exactly this text, the children are shown as they came;
 * then spans built from that tree take their place. A block that OpenBlockContext marks as open
 * asks for no grammar.
 */
import { type ComponentProps, createContext, use } from 'react';
import { useCopyToClipboard } from '../../../hooks/use-copy-to-clipboard.ts';
import { useI18n } from '../../../i18n-provider.tsx';
import { cn } from '../../../kit/class-names.ts';
import { Icon } from '../../../kit/icon.tsx';
import { type HighlightedElement, highlightedToViews, plainText, useCodeHighlight } from './code-highlight.tsx';

/** Whether the block around is still being written. Its code is coloured once, when it is whole. */
export const OpenBlockContext = createContext(false);

interface CodeElement extends HighlightedElement {
  tagName?: string;
}

interface CodeBlockProps extends ComponentProps<'pre'> {
  node?: { children: readonly unknown[] } | undefined;
}

export function CodeBlock({ node, children, className, ...rest }: CodeBlockProps) {
  const { t } = useI18n();
  const { copied, copy } = useCopyToClipboard();
  const language = codeLanguage(node?.children);
  // One closing newline is dropped, so "a\n" is copied and coloured as "a", while "a\n\n" keeps
  // one. The coloured view puts a newline back at its end.
  const text = plainText(node ?? {}).replace(/\n$/, '');
  const highlighted = useCodeHighlight(use(OpenBlockContext) ? undefined : language, text);
  const copyLabel = copied ? t('assistantCard.codeCopied') : t('assistantCard.codeCopy');
  return (
    <div
      data-testid="markdown-code-block"
      className="group/code my-3 overflow-hidden rounded-control border border-code-border bg-code-bg text-code-fg"
    >
      <div className="flex h-7 items-center justify-between pr-1 pl-3 text-meta text-muted-foreground">
        <span data-testid="markdown-code-language">{language ?? t('assistantCard.codePlainText')}</span>
        <button
          type="button"
          data-testid="markdown-code-copy"
          aria-label={copyLabel}
          title={copyLabel}
          className="focus-inside flex h-6 items-center gap-1 rounded-control px-2 hover:bg-accent/60 hover:text-foreground"
          onClick={() => void copy(text)}
        >
          <Icon name={copied ? 'check' : 'copy'} className="size-3.5!" />
          {copyLabel}
        </button>
      </div>
      <pre
        {...rest}
        data-highlighted={highlighted ? 'true' : undefined}
        className={cn('overflow-x-auto px-3 pt-0.5 pb-3 font-mono text-[0.9em] leading-normal', className)}
      >
        {highlighted ? (
          <code className={codeClasses(node?.children).join(' ')}>
            {highlightedToViews(highlighted.children)}
            {'\n'}
          </code>
        ) : (
          children
        )}
      </pre>
    </div>
  );
}

/**
 * Takes the classes of the first code element, whether they come as one string or as a list.
 * Without such an element the result is an empty list, so callers need no check of their own.
 */
function codeClasses(nodes: readonly unknown[] = []): string[] {
  const code = (nodes as readonly CodeElement[]).find((node) => node.type === 'element' && node.tagName === 'code');
  const className = code?.properties?.className;
  if (typeof className === 'string') return className.split(/\s+/);
  return Array.isArray(className) ? className.map(String) : [];
}

const PREFIX = 'language-';

/**
 * "language-ts" gives "ts". A bare prefix gives undefined rather than an empty name, so that the
 * label falls back to the plain text wording.
 */
function codeLanguage(nodes: readonly unknown[] | undefined): string | undefined {
  const name = codeClasses(nodes).find((entry) => entry.startsWith(PREFIX));
  return name?.slice(PREFIX.length).trim() || undefined;
}

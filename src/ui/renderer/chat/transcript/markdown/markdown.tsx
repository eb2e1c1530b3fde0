/*
 * Draws a model's Markdown with its own views for links, pictures, code, formulas and tables. The
 * text passes through useTextInPortions, and MarkdownBlocks parses the portion and returns one
 * view for each block, reusing those already settled. The records in safeComponents decide which
 * view an element gets. Looks come mostly from selectors on the wrapper, since elements such as
 * headings and lists have no view of their own here.
 */
import { type ComponentProps, memo, useMemo } from 'react';
import type { Components } from 'react-markdown';
import { cn } from '../../../kit/class-names.ts';
import { BlockedImage } from './blocked-image.tsx';
import { CodeBlock } from './code-block.tsx';
import { plainText } from './code-highlight.tsx';
import { ExternalLink } from './external-link.tsx';
import { Formula } from './formula.tsx';
import { MarkdownBlocks } from './markdown-blocks.tsx';
import { useTextInPortions } from './portion.ts';

type ViewProps<Tag extends 'pre' | 'code' | 'img' | 'table'> = ComponentProps<Tag> & { node?: { children: unknown[] } };

/**
 * Formulas arrive as code elements with this class, both within a line and as blocks. A fence
 * named "math" gets the same class and is therefore drawn as a formula too.
 */
const isFormula = (className: string | undefined) => className?.includes('language-math') ?? false;

function Preformatted(props: ViewProps<'pre'>) {
  // The class list in the tree is an array; String joins it with commas, which the search for a
  // part of it tolerates. A missing class becomes the word "undefined" and matches nothing.
  const code = props.node?.children[0] as { properties?: { className?: unknown } } | undefined;
  return isFormula(String(code?.properties?.className)) ? (
    <Formula source={plainText(code).trim()} display />
  ) : (
    <CodeBlock {...props} />
  );
}

/**
 * The node is taken out of the props so that it does not end up as an attribute of the DOM
 * element. Block formulas do not come through here, as Preformatted draws them without its
 * children.
 */
function Code({ node, className, children, ...rest }: ViewProps<'code'>) {
  if (isFormula(className)) return <Formula source={plainText(node)} display={false} />;
  return (
    <code className={className} {...rest}>
      {children}
    </code>
  );
}

function Table({ children }: ViewProps<'table'>) {
  return (
    <div className="my-3 overflow-x-auto">
      {/* It is scrolled sideways before a word in it is broken. */}
      <table className="[overflow-wrap:break-word]">{children}</table>
    </div>
  );
}

export const safeComponents: Components = {
  a: ({ href, children }) => <ExternalLink href={href}>{children}</ExternalLink>,
  code: Code,
  // Only these two are passed on, so a title written in the text is not shown.
  img: ({ alt, src }) => <BlockedImage alt={alt} src={src} />,
  pre: Preformatted,
  table: Table,
};

/**
 * The box around code is limited to code outside a pre, because CodeBlock draws a frame of its
 * own.
 */
const look = cn(
  'min-w-0 text-read text-foreground [overflow-wrap:anywhere]',
  '[&>:first-child]:mt-0 [&>:last-child]:mb-0 [&_p]:my-3 [&_li>p]:my-1',
  '[&_:is(h1,h2,h3,h4,h5,h6)]:mt-5 [&_:is(h1,h2,h3,h4,h5,h6)]:mb-2 [&_:is(h1,h2,h3,h4,h5,h6)]:font-semibold [&_h1]:text-[1.125rem]',
  '[&_:is(ul,ol)]:my-3 [&_:is(ul,ol)]:pl-6 [&_ul]:list-disc [&_ol]:list-decimal [&_li]:my-1 [&_li>:is(ul,ol)]:my-1',
  '[&_li::marker]:text-muted-foreground [&_.contains-task-list]:list-none [&_.contains-task-list]:pl-1 [&_input]:mr-2 [&_input]:align-middle',
  '[&_blockquote]:my-3 [&_blockquote]:border-l-2 [&_blockquote]:pl-3 [&_blockquote]:text-muted-foreground',
  '[&_hr]:my-6 [&_hr]:border-border-subtle [&_strong]:font-semibold',
  '[&_:is(td,th)]:border [&_:is(td,th)]:border-border-subtle [&_:is(td,th)]:px-3 [&_:is(td,th)]:py-1.5 [&_:is(td,th)]:align-top [&_th]:text-left [&_th]:font-semibold',
  '[&_:not(pre)>code]:rounded-code [&_:not(pre)>code]:border [&_:not(pre)>code]:border-code-border [&_:not(pre)>code]:bg-code-bg [&_:not(pre)>code]:px-1 [&_:not(pre)>code]:font-mono [&_:not(pre)>code]:text-[0.9em]',
);

export interface MarkdownProps {
  text: string;
  /** The text is still growing. */
  streaming?: boolean;
  /** Views for some elements in place of the usual ones. Must be the same record from one drawing to the next. */
  components?: Components;
  className?: string;
}

// Draws what a model wrote: nothing in it loads, runs or leads this window anywhere.
export const Markdown = memo(function Markdown({ text, streaming = false, components, className }: MarkdownProps) {
  // This object remembers the settled text and its views between drawings. A new components record
  // replaces it, and the whole text is parsed again. Given views override the usual ones of the
  // same name.
  const blocks = useMemo(() => new MarkdownBlocks({ ...safeComponents, ...components }), [components]);
  // While the portion lags behind the text, it is drawn as if still streaming, even after the
  // answer has ended: its last block stays open and uncoloured until the rest has come.
  const portion = useTextInPortions(text, streaming);
  return (
    <div data-selectable="" className={cn(look, className)}>
      {blocks.render(portion.text, streaming || !portion.isWhole)}
    </div>
  );
});

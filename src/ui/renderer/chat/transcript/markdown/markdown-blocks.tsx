import type { ReactElement, ReactNode } from 'react';
import ReactMarkdown, { type Components, type Options } from 'react-markdown';
import remarkGfm from 'remark-gfm';
import remarkMath from 'remark-math';
import { OpenBlockContext } from './code-block.tsx';
import { externalHref } from './external-link.tsx';
import { unifyFormulaMarks } from './formula-marks.ts';
import { repairInlineBold } from './inline-bold.ts';

// The steps that every text of a model goes through. None of them makes elements of the HTML that a text contains.
const textSteps: NonNullable<Options['remarkPlugins']> = [
  remarkGfm,
  [remarkMath, { singleDollarTextMath: false }],
  repairInlineBold,
];

/** Pictures keep their source: it is shown, and never fetched. */
const filterUrl = (url: string, attribute: string) => (attribute === 'src' ? url : externalHref(url));

interface Block {
  start: number;
  view: ReactNode;
}

interface TreeNode {
  type: string;
  value?: string;
  position?: { start: { offset?: number } };
}

function parseBlocks(text: string, components: Components): Block[] {
  const starts: number[] = [];
  const noteStarts = () => (tree: { children: TreeNode[] }) => {
    tree.children = tree.children.filter(({ type, value }) => type !== 'text' || value?.trim());
    starts.push(...tree.children.map(({ position }) => position?.start.offset ?? 0));
  };
  const options: Options = {
    children: text,
    components,
    remarkPlugins: textSteps,
    rehypePlugins: [noteStarts],
    urlTransform: filterUrl,
  };
  const root = ReactMarkdown(options) as ReactElement<{ children?: ReactNode }>;
  const views = [root.props.children].flat(1) as ReactNode[];
  return starts.map((start, index) => ({ start, view: views[index] }));
}

/** What a later line defines changes the text before it, so such a text is read again once it is whole. */
const hasDefinitions = (text: string) => /^ {0,3}\[[^\]\n]+\]:/m.test(text);

// An answer that grows is parsed from its last block on: what stands before that block cannot change any more, and its
// elements are handed to React again as they are.
export class MarkdownBlocks {
  readonly #components: Components;
  #settled = '';
  #views: ReactNode[] = [];

  constructor(components: Components) {
    this.#components = components;
  }

  render(source: string, streaming: boolean): ReactNode[] {
    const text = unifyFormulaMarks(source);
    if (!text.startsWith(this.#settled) || (!streaming && this.#settled && hasDefinitions(text))) this.#forget();

    const offset = this.#settled.length;
    const rest = text.slice(offset);
    const blocks = parseBlocks(rest, this.#components);
    // A line that is not whole yet may turn out to belong to the block before it.
    const openAt = streaming ? blocks.findLastIndex(({ start }) => rest.includes('\n', start)) : blocks.length - 1;
    const toView = ({ start, view }: Block, index: number) => (
      <OpenBlockContext key={offset + start} value={streaming && index >= openAt}>
        {view}
      </OpenBlockContext>
    );
    const views = blocks.map(toView);
    const shown = [...this.#views, ...views];
    if (openAt > 0) {
      this.#settled = text.slice(0, offset + rest.lastIndexOf('\n', blocks[openAt]!.start) + 1);
      this.#views = [...this.#views, ...views.slice(0, openAt)];
    }
    return shown;
  }

  #forget(): void {
    this.#settled = '';
    this.#views = [];
  }
}

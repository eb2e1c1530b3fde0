import { z } from 'zod';
import { t } from '../../../i18n/runtime.ts';
import type { ApprovalMemoryScope } from '../../../shared/approval.ts';
import { validateExternalUrl } from '../../../shared/external-url.ts';
import type { ToolExecutionContext, ToolExecutionResult, ToolRecord } from '../../tool-execution/contracts.ts';
import { noteBrowserTool } from '../../tool-execution/decision/browser-calls.ts';
import { CallRefusal } from '../../tool-execution/tool-call.ts';
import { prepareImageBytes } from '../../tools/image/prepare-image.ts';
import { browserOrigin } from '../tabs/browser-origin.ts';
import { BROWSER_TOOLS, type BrowserToolName } from '../tabs/tool-names.ts';
import {
  type BrowserToolNeeds,
  callerOf,
  callerOfTool,
  type Caller,
  failure,
  fenced,
  withPreview,
} from './browser-call.ts';
import { closeTab, scopeOfClosableTab } from './close-tab.ts';
import { fenceBrowserReadContent } from './fence.ts';
import { listTabs } from './list-tabs.ts';
import { openAgentTab } from './open-tab.ts';
import { type PageWork, workOnPage } from './page-tool.ts';
import { AGENT_TABS, scopeOfTab } from './tab-scope.ts';

export const PAGE_KEYS = [
  ...['Enter', 'Tab', 'Escape', 'Backspace', 'Delete', 'Space', 'ArrowUp', 'ArrowDown', 'ArrowLeft', 'ArrowRight'],
  ...['Home', 'End', 'PageUp', 'PageDown'],
] as const;

interface Declaration<Schema extends z.ZodObject> {
  readonly input: Schema;
  readonly isReadOnly?: boolean;
  /** Under what the call is decided about. */
  readonly scope: (caller: Caller, input: z.infer<Schema>) => ApprovalMemoryScope;
  readonly execute: (input: z.infer<Schema>, context: ToolExecutionContext) => Promise<ToolExecutionResult>;
}

/** The tools through which an agent uses the browser beside the chat. */
export function createBrowserTools(needs: BrowserToolNeeds): ToolRecord[] {
  const describe = (field: string) => t(`be_browserTools.${field}` as 'be_browserTools.tabId');
  const named = (form: RegExp, fault: string) => z.string(fault).regex(form, fault);
  const handle = () => named(/^tab-\d+$/, 'must be a tab id from browser_tabs, like "tab-2"');
  const tabId = handle().optional().describe(describe('tabId'));
  const element = () => named(/^e\d+$/, 'must be a ref from browser_snapshot, like "e12"');
  const ref = element().describe(describe('ref'));
  const url = z
    .string()
    .refine((address) => validateExternalUrl(address).ok, 'must be an http or https address without credentials')
    .describe(describe('url'));

  const declare = <Schema extends z.ZodObject>(name: BrowserToolName, declaration: Declaration<Schema>): ToolRecord => {
    const { input: schema, isReadOnly = false, scope, execute } = declaration;
    const parse = (input: unknown): z.infer<Schema> => {
      const parsed = schema.safeParse(input);
      if (parsed.success) return parsed.data;
      throw new Error(parsed.error.issues.map(faultOf).join('; '));
    };
    return noteBrowserTool({
      name,
      description: describe(name),
      source: 'builtin',
      version: '1.0.0',
      category: isReadOnly ? 'read' : 'network',
      ...(!isReadOnly && { arbitraryEgress: true }),
      isReadOnly: () => isReadOnly,
      toJsonSchema: () => z.toJSONSchema(schema, { io: 'input' }),
      approvalMemoryScope(input, { sessionId }) {
        try {
          return scope(callerOf(needs, sessionId), parse(input));
        } catch (error) {
          throw new CallRefusal(failure(error).output);
        }
      },
      async execute(input, context) {
        try {
          return await execute(parse(input), context);
        } catch (error) {
          if (context.abortSignal.aborted) throw error;
          return failure(error);
        }
      },
    });
  };

  const onPage = <Shape extends z.ZodRawShape>(
    name: BrowserToolName,
    fields: Shape,
    work: PageWork<z.infer<z.ZodObject<Shape>>>,
  ): ToolRecord => {
    const input = z.strictObject({ tabId, ...fields });
    return declare(name, {
      input,
      isReadOnly: work.onlyLooks === true,
      scope: (caller, given) => scopeOfTab(needs, caller, (given as { tabId?: string }).tabId),
      execute: (given, context) => workOnPage(needs, work, given as z.infer<z.ZodObject<Shape>>, context),
    });
  };

  return [
    declare(BROWSER_TOOLS.tabs, {
      input: z
        .strictObject({
          scope: z
            .enum(['window', 'conversation'], 'must be window or conversation')
            .optional()
            .describe(describe('scope')),
          includeDirectChildren: z.boolean('must be a boolean').optional().describe(describe('includeDirectChildren')),
          select: handle().optional().describe(describe('select')),
        })
        .refine(({ scope, includeDirectChildren }) => includeDirectChildren === undefined || scope === 'conversation', {
          path: ['includeDirectChildren'],
          message: 'requires conversation scope',
        }),
      isReadOnly: true,
      scope: () => AGENT_TABS,
      execute: (input, context) => listTabs(needs, input, context),
    }),
    declare(BROWSER_TOOLS.tabNew, {
      input: z.strictObject({ url }),
      scope: () => AGENT_TABS,
      async execute(input, context) {
        const { abortSignal: signal } = context;
        const caller = callerOfTool(needs, context);
        const { tab, navigation } = await openAgentTab(needs, caller, input.url, { context, signal });
        const opened = fenced({ tabId: tab.handle, ...navigation, openedBy: 'agent' });
        return withPreview(needs, tab, signal, opened);
      },
    }),
    onPage(
      BROWSER_TOOLS.navigate,
      { url },
      {
        action: 'navigate',
        async run({ actions, context }, input) {
          const navigation = await actions.navigate(context, input.url, browserOrigin(input.url) ?? '');
          return fenced({ tabId: context.tab.handle, ...navigation });
        },
      },
    ),
    onPage(
      BROWSER_TOOLS.snapshot,
      {
        interactive: z.boolean().optional().describe(describe('interactive')),
        delta: z.boolean().optional().describe(describe('delta')),
      },
      {
        action: 'snapshot',
        onlyLooks: true,
        async run({ actions, context }, { interactive = false, delta = false }) {
          const { text, ...facts } = await actions.snapshot(context, { interactive, delta });
          return fenced({ tabId: context.tab.handle, ...facts }, text);
        },
      },
    ),
    onPage(
      BROWSER_TOOLS.readText,
      {},
      {
        action: 'snapshot',
        onlyLooks: true,
        async run({ actions, context }) {
          const { text, truncated } = await actions.readText(context);
          const { handle: tab, guest } = context.tab;
          const facts = { tabId: tab, url: guest?.url() ?? '', title: guest?.title() ?? '', truncated };
          return { output: fenceBrowserReadContent(facts, text), isError: false };
        },
      },
    ),
    onPage(
      BROWSER_TOOLS.screenshot,
      {
        fullPage: z.boolean().optional().describe(describe('fullPage')),
        ref: element().optional().describe(describe('screenshotRef')),
        clip: z
          .strictObject({ x: z.number(), y: z.number(), width: z.number(), height: z.number() })
          .optional()
          .describe(describe('clip')),
      },
      {
        action: 'screenshot',
        onlyLooks: true,
        async run({ actions, context, signal }, { fullPage, ref: shown, clip }) {
          const {
            data,
            mimeType: _png,
            ...facts
          } = await actions.screenshot(context, {
            ...(fullPage !== undefined && { fullPage }),
            ...(shown !== undefined && { ref: shown }),
            ...(clip && { clip }),
          });
          const { bytes: _bytes, ...picture } = await prepareImageBytes(Buffer.from(data, 'base64'), {}, signal);
          const { mimeType, width, height } = picture;
          const image = { data: picture.data, mimeType, width, height };
          return { ...fenced({ tabId: context.tab.handle, ...facts }), image };
        },
      },
    ),
    onPage(
      BROWSER_TOOLS.wait,
      {
        text: z.string().min(1).optional().describe(describe('waitText')),
        timeMs: z.int().min(0).optional().describe(describe('waitTime')),
      },
      {
        action: 'wait',
        onlyLooks: true,
        async run({ actions, context }, { text, timeMs }) {
          const wanted = { ...(text !== undefined && { text }), ...(timeMs !== undefined && { timeMs }) };
          return fenced(await actions.wait(context, wanted));
        },
      },
    ),
    onPage(
      BROWSER_TOOLS.click,
      { ref },
      {
        action: 'click',
        run: ({ actions, context, observe }, input) => actions.click(context, input.ref, observe),
      },
    ),
    onPage(
      BROWSER_TOOLS.type,
      {
        ref,
        text: z.string().describe(describe('text')),
        submit: z.boolean().optional().describe(describe('submit')),
      },
      {
        action: 'type',
        run: ({ actions, context, observe }, { ref: field, text, submit = false }) =>
          actions.type(context, { ref: field, text, submit }, observe),
      },
    ),
    onPage(
      BROWSER_TOOLS.pressKey,
      { key: z.enum(PAGE_KEYS).describe(describe('key')), ref: element().optional().describe(describe('keyRef')) },
      {
        action: 'press-key',
        run: ({ actions, context }, input) => actions.pressKey(context, input.key, input.ref),
      },
    ),
    onPage(
      BROWSER_TOOLS.hover,
      { ref },
      {
        action: 'hover',
        run: ({ actions, context }, input) => actions.hover(context, input.ref),
      },
    ),
    onPage(
      BROWSER_TOOLS.drag,
      { ref, targetRef: element().describe(describe('targetRef')) },
      {
        action: 'drag',
        run: ({ actions, context }, input) => actions.drag(context, input.ref, input.targetRef),
      },
    ),
    onPage(
      BROWSER_TOOLS.select,
      { ref, value: z.string().describe(describe('value')) },
      {
        action: 'select',
        run: ({ actions, context }, input) => actions.select(context, input.ref, input.value),
      },
    ),
    onPage(
      BROWSER_TOOLS.scroll,
      {
        ref,
        direction: z.enum(['up', 'down', 'left', 'right']),
        pixels: z.int().min(1).max(2_000),
      },
      {
        action: 'scroll',
        run: ({ actions, context }, input) => actions.scroll(context, input.ref, input.direction, input.pixels),
      },
    ),
    onPage(
      BROWSER_TOOLS.upload,
      { ref },
      {
        action: 'upload',
        run: async ({ actions, context }, input) => fenced(await actions.upload(context, input.ref)),
      },
    ),
    declare(BROWSER_TOOLS.tabClose, {
      input: z.strictObject({ tabId }),
      scope: (caller, input) => scopeOfClosableTab(needs, caller, input.tabId),
      execute: (_input, context) => closeTab(needs, context),
    }),
  ];
}

const faultOf = ({ path, message }: z.core.$ZodIssue): string => [...path.map(String), message].join(' ');

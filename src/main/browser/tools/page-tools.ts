/*
 * Declares the tools that read a page or act in it, with their input schemas and the browser
 * action behind them. A call passes through two steps: scopeOfTab settles which page the approval
 * is about, then workOnPage takes that approved tab, leases it and calls the tool's run. Reading
 * tools are marked onlyLooks and return their answer as it is; the others get a preview added.
 * Text from the page goes out inside a fence.
 */
import { z } from 'zod';
import { definedFields } from '../../../shared/defined-fields.ts';
import type { ToolRecord } from '../../tool-execution/contracts.ts';
import { prepareImageBytes } from '../../tools/image/prepare-image.ts';
import { browserOrigin } from '../tabs/browser-origin.ts';
import { BROWSER_TOOLS, type BrowserToolName } from '../tabs/tool-names.ts';
import { type BrowserToolNeeds, fenced } from './browser-call.ts';
import { declareTool, described, elementRef, tabHandle, webAddress } from './declare-tool.ts';
import { fenceBrowserReadContent } from './fence.ts';
import { type PageWork, workOnPage } from './work-on-page.ts';
import { scopeOfTab } from './tab-scope.ts';

/**
 * A closed list: z.enum rejects other keys, so single letters have to go through the typing tool.
 */
const PAGE_KEYS = [
  ...['Enter', 'Tab', 'Escape', 'Backspace', 'Delete', 'Space', 'ArrowUp', 'ArrowDown', 'ArrowLeft', 'ArrowRight'],
  ...['Home', 'End', 'PageUp', 'PageDown'],
] as const;

/** The tools that read a page or act in it. */
export function pageTools(needs: BrowserToolNeeds): ToolRecord[] {
  // Adds the optional tabId to the tool's own fields and ties the schema to the type that run
  // receives. The object is strict, so an unknown field is an error and is not silently dropped.
  const onPage = <Shape extends z.ZodRawShape>(
    work: PageWork<z.infer<z.ZodObject<Shape>>> & { name: BrowserToolName; fields: Shape },
  ): ToolRecord =>
    declareTool(needs, {
      name: work.name,
      input: z.strictObject({ tabId: described(tabHandle().optional(), 'tabId'), ...work.fields }),
      onlyLooks: work.onlyLooks === true,
      // Without a tabId the conversation's default tab is used. The cast is needed because the
      // generic Shape hides the tabId that the schema adds.
      scope: (caller, input) => scopeOfTab(needs, caller, (input as { tabId?: string }).tabId),
      // The tabId in the input is not consulted again; workOnPage takes the tab from the approval,
      // so the call cannot land in another one.
      execute: (input, context) => workOnPage(needs, work, input as z.infer<z.ZodObject<Shape>>, context),
    });
  // One schema serves the tools that require an element; the screenshot and key tools build an
  // optional one with a description of their own.
  const ref = described(elementRef(), 'ref');

  return [
    onPage({
      name: BROWSER_TOOLS.snapshot,
      action: 'snapshot',
      onlyLooks: true,
      fields: {
        interactive: described(z.boolean().optional(), 'interactive'),
        delta: described(z.boolean().optional(), 'delta'),
      },
      async run({ actions, context }, { interactive = false, delta = false }) {
        // The text is split from the facts because it becomes the body of the fence, where the cap
        // for a single string in the JSON line does not apply.
        const { text, ...facts } = await actions.snapshot(context, { interactive, delta });
        return fenced({ tabId: context.tab.handle, ...facts }, text);
      },
    }),
    onPage({
      name: BROWSER_TOOLS.readText,
      action: 'snapshot',
      onlyLooks: true,
      fields: {},
      async run({ actions, context }) {
        const { text, truncated } = await actions.readText(context);
        const { handle: tabId, guest } = context.tab;
        // The reader's own truncated flag is kept, and the fence sets it to true when it has to
        // cut further: a false for a text that exceeds the token limit arrives as true.
        const facts = { tabId, url: guest?.url() ?? '', title: guest?.title() ?? '', truncated };
        // Goes around fenced, since this text has to stay within 1,600 estimated tokens and the
        // general fence is bounded by characters only.
        return { output: fenceBrowserReadContent(facts, text), isError: false };
      },
    }),
    onPage({
      name: BROWSER_TOOLS.screenshot,
      action: 'screenshot',
      onlyLooks: true,
      fields: {
        fullPage: described(z.boolean().optional(), 'fullPage'),
        ref: described(elementRef().optional(), 'screenshotRef'),
        clip: described(
          z.strictObject({ x: z.number(), y: z.number(), width: z.number(), height: z.number() }).optional(),
          'clip',
        ),
      },
      async run({ actions, context, signal }, { fullPage, ref: element, clip }) {
        const wanted = definedFields({ fullPage, ref: element, clip });
        // The base64 data is taken out so that it does not end up in the fenced facts, and the
        // type is dropped because the prepared picture brings its own.
        const { data, mimeType: _png, ...facts } = await actions.screenshot(context, wanted);
        // Preparation may change type and size, so the width and height sent along are those of
        // the prepared picture, not of the capture.
        const picture = await prepareImageBytes(Buffer.from(data, 'base64'), {}, signal);
        const { mimeType, width, height } = picture;
        const image = { data: picture.data, mimeType, width, height };
        // The image travels beside the fenced text as a separate field.
        return { ...fenced({ tabId: context.tab.handle, ...facts }), image };
      },
    }),
    onPage({
      name: BROWSER_TOOLS.wait,
      action: 'wait',
      onlyLooks: true,
      fields: {
        text: described(z.string().min(1).optional(), 'waitText'),
        timeMs: described(z.int().min(0).optional(), 'waitTime'),
      },
      // Both fields are optional. An empty text and a negative or fractional time fail in the
      // schema, while a time of 0 passes.
      run: async ({ actions, context }, { text, timeMs }) =>
        fenced(await actions.wait(context, definedFields({ text, timeMs }))),
    }),
    onPage({
      name: BROWSER_TOOLS.navigate,
      action: 'navigate',
      fields: { url: described(webAddress(), 'url') },
      async run({ actions, context }, { url }) {
        const navigation = await actions.navigate(context, url, browserOrigin(url) ?? '');
        // Navigation acts, so although it has an answer, workOnPage still adds a preview to it.
        return fenced({ tabId: context.tab.handle, ...navigation });
      },
    }),
    onPage({
      name: BROWSER_TOOLS.click,
      action: 'click',
      fields: { ref },
      // Whatever the click resolves to becomes the answer; if that is nothing, workOnPage reports
      // the address, the title or loading state, and any opened tabs. The other actions that
      // return their promise directly work the same way.
      run: ({ actions, context, observe }, input) => actions.click(context, input.ref, observe),
    }),
    onPage({
      name: BROWSER_TOOLS.type,
      action: 'type',
      fields: {
        ref,
        text: described(z.string(), 'text'),
        submit: described(z.boolean().optional(), 'submit'),
      },
      // The fields are picked by name because the rest object also holds the tabId at run time,
      // which is no part of the typing request.
      run: ({ actions, context, observe }, { submit = false, ...input }) =>
        actions.type(context, { ref: input.ref, text: input.text, submit }, observe),
    }),
    onPage({
      name: BROWSER_TOOLS.pressKey,
      action: 'press-key',
      fields: { key: described(z.enum(PAGE_KEYS), 'key'), ref: described(elementRef().optional(), 'keyRef') },
      // Without a ref, undefined is handed on and the key is not aimed at a particular element.
      run: ({ actions, context }, input) => actions.pressKey(context, input.key, input.ref),
    }),
    onPage({
      name: BROWSER_TOOLS.hover,
      action: 'hover',
      fields: { ref },
      run: ({ actions, context }, input) => actions.hover(context, input.ref),
    }),
    onPage({
      name: BROWSER_TOOLS.drag,
      action: 'drag',
      fields: { ref, targetRef: described(elementRef(), 'targetRef') },
      // Both refs are required: the first is the element to drag, the second where it goes.
      run: ({ actions, context }, input) => actions.drag(context, input.ref, input.targetRef),
    }),
    onPage({
      name: BROWSER_TOOLS.select,
      action: 'select',
      fields: { ref, value: described(z.string(), 'value') },
      run: ({ actions, context }, input) => actions.select(context, input.ref, input.value),
    }),
    onPage({
      name: BROWSER_TOOLS.scroll,
      action: 'scroll',
      fields: { ref, direction: z.enum(['up', 'down', 'left', 'right']), pixels: z.int().min(1).max(2_000) },
      // The direction carries the sign, so pixels runs from 1 to 2,000 and zero or negative
      // amounts are rejected.
      run: ({ actions, context }, input) => actions.scroll(context, input.ref, input.direction, input.pixels),
    }),
    onPage({
      name: BROWSER_TOOLS.upload,
      action: 'upload',
      fields: { ref },
      // The input names only the element. A file path in the call would be an unknown field and
      // fail in the strict schema.
      run: async ({ actions, context }, input) => fenced(await actions.upload(context, input.ref)),
    }),
  ];
}

/*
 * Reads one sheet window, one page or a summary of a document, from this host or from the
 * container. A call resolves the path and settles a selection that fits the format, then reads,
 * parses and selects under a lease that is released on every way out. The caller's abort is
 * forwarded to a controller of the call's own, with which the lease is acquired. Errors that carry
 * a code keep it, and others become read-failed without their message.
 */
import { randomUUID } from 'node:crypto';
import { z } from 'zod';
import { CodedError } from '../../../shared/coded-error.ts';
import type { ToolExecutionContext, ToolExecutionResult } from '../../tool-execution/contracts.ts';
import {
  codedToolError,
  converted,
  DocumentTool,
  type DocumentWindow,
  isAnswer,
  type ResolvedDocument,
} from './document-tool.ts';

/**
 * Sent along with a container read and checked again on the bytes that come back.
 */
const MAX_FILE_BYTES = 20 * 1024 * 1024;
const MAX_CELLS = 500;

const offset = z.int().min(0);
/**
 * The product is checked after the defaults are filled in. rowCount 100 without a columnCount
 * means 100 × 10 = 1000 cells and is refused, while 50 × 10 = 500 just passes.
 */
const sheetSelection = z
  .strictObject({
    kind: z.literal('sheet'),
    sheet: offset.default(0),
    rowOffset: offset.optional(),
    columnOffset: offset.optional(),
    rowCount: z.int().min(1).max(100).default(20),
    columnCount: z.int().min(1).max(50).default(10),
  })
  .refine(({ rowCount, columnCount }) => rowCount * columnCount <= MAX_CELLS);
/**
 * Pages count from one and sheets from zero; indexOf evens this out for the parser.
 */
const pageSelection = z.strictObject({
  kind: z.literal('page'),
  page: z.int().min(1).default(1),
  textOffset: offset.default(0),
  includeImage: z.boolean().default(false),
});
const infoSelection = z.strictObject({ kind: z.literal('info'), sheetOffset: offset.default(0) });

/**
 * The selection stays optional without a default, because the fitting one depends on the format,
 * which is known only once the path is resolved.
 */
const readDocumentInput = z.strictObject({
  path: z.string().min(1),
  selection: z.union([sheetSelection, pageSelection, infoSelection]).optional(),
});

type Selection = NonNullable<z.infer<typeof readDocumentInput>['selection']>;

export class ReadDocumentTool extends DocumentTool<typeof readDocumentInput> {
  readonly name = 'read_document';
  readonly awaitCancellationSettlement = true;
  readonly inputSchema = readDocumentInput;
  protected readonly invalidInput = 'Invalid document selection or window';
  readonly description =
    'Read CSV, TSV, XLSX, XLS, ODS, PDF, PPTX, DOCX or ODT using bounded document extraction. Select sheet (zero-based sheet and absolute row/column offsets; default 20 rows by 10 columns, maximum 100 rows, 50 columns and 500 cells), page (one-based page, zero-based textOffset), or info (ten sheet labels per call). Text results fit 6000 characters, 16 KiB and 1800 estimated tokens; follow remainingWindows or nextTextOffset for more. Formulas are cached display values. Page includeImage defaults false; true adds the existing rendered PNG as visual model context, at most 2 MiB per call in a separate image budget. Image input consumes additional model context and provider-dependent image tokens; omit it for text-only reading. PPTX, DOCX and ODT use text outlines without rendered images. PDF text also requires the page renderer; no OCR or document editing. Does not open the side panel.';

  protected async executeTyped(
    input: z.infer<typeof readDocumentInput>,
    context: ToolExecutionContext,
  ): Promise<ToolExecutionResult> {
    const document = await this.resolveDocument(input, context);
    if (isAnswer(document)) return document;
    // Parsing a bare kind fills in the schema's defaults, so they are written down in one place
    // only.
    const selection =
      input.selection ??
      (document.isTable ? sheetSelection.parse({ kind: 'sheet' }) : pageSelection.parse({ kind: 'page' }));
    // An info selection fits every format. Otherwise sheet needs a table and page needs a document
    // that is none: a sheet of a PDF compares true with false and is refused.
    if (selection.kind !== 'info' && (selection.kind === 'sheet') !== document.isTable) {
      return codedToolError('invalid-arguments', 'Selection does not match the document format');
    }
    const controller = new AbortController();
    const onAbort = () => controller.abort(context.abortSignal.reason);
    // A signal that is already aborted fires no further event, so the listener alone would miss
    // it.
    if (context.abortSignal.aborted) onAbort();
    context.abortSignal.addEventListener('abort', onAbort, { once: true });
    try {
      // The await matters: without it a rejection would skip the catch below, and the listener
      // would be removed while the read was still running.
      return await this.#read(document, selection, controller, context);
    } catch (error) {
      // Asked before the kind of error, since a canceled read may surface as any error, even one
      // with a code.
      if (controller.signal.aborted) return codedToolError('superseded', 'Document read was canceled');
      return error instanceof CodedError
        ? codedToolError(error.code, error.message)
        : codedToolError('read-failed', 'Document could not be read');
    } finally {
      // The signal may outlive this call, and `once` removes the listener only if it fires.
      context.abortSignal.removeEventListener('abort', onAbort);
    }
  }

  async #read(
    document: ResolvedDocument,
    selection: Selection,
    controller: AbortController,
    context: ToolExecutionContext,
  ): Promise<ToolExecutionResult> {
    const { path, format, isTable } = document;
    // Each call gets an owner name of its own. Acquiring stands outside the try because a failed
    // acquisition leaves nothing to release.
    const lease = await this.services.acquireDocumentPreview(`agent-document:${randomUUID()}`, controller);
    try {
      const bytes = await this.#bytesOf(document, { ...context, abortSignal: lease.signal });
      if (isAnswer(bytes)) return bytes;
      // A reader may finish although the signal was aborted meanwhile; this keeps its bytes from
      // being parsed. The check after parsing does the same for the result.
      lease.signal.throwIfAborted();
      const parsed = await lease.parse(bytes, format, indexOf(selection), windowOf(selection, isTable));
      lease.signal.throwIfAborted();
      // Gets the whole selection, because textOffset, includeImage and sheetOffset are not passed
      // to the parser.
      return this.services.selectDocumentWindow(path, parsed, selection);
    } finally {
      lease.release();
    }
  }

  async #bytesOf(
    { transport, path }: ResolvedDocument,
    context: ToolExecutionContext,
  ): Promise<Uint8Array | ToolExecutionResult> {
    if (transport.kind === 'local') return this.services.readDocumentFile(path, context.abortSignal);
    const payload = { path, maxBytes: MAX_FILE_BYTES };
    const answer: ToolExecutionResult & { data?: string } = await this.send(
      transport,
      'file.read_binary',
      payload,
      context,
    );
    if (answer.isError) return converted('read-failed', answer);
    if (answer.data === undefined) return codedToolError('read-failed', 'binary response was missing document bytes');
    const bytes = Buffer.from(answer.data, 'base64');
    // Buffer.from skips malformed base64 instead of throwing, so the bytes are encoded again and
    // compared. "TQ" decodes to one byte but encodes back to "TQ==", and is therefore refused.
    const isValid = bytes.length <= MAX_FILE_BYTES && bytes.toString('base64') === answer.data;
    return isValid ? bytes : codedToolError('read-failed', 'invalid binary document response');
  }
}

function indexOf(selection: Selection): number {
  // Page 3 gives 2 and sheet 3 gives 3. For info the first sheet or page is enough.
  switch (selection.kind) {
    case 'sheet':
      return selection.sheet;
    case 'page':
      return selection.page - 1;
    case 'info':
      return 0;
  }
}

function windowOf(selection: Selection, isTable: boolean): DocumentWindow | undefined {
  if (selection.kind === 'sheet') {
    const { rowOffset, columnOffset, rowCount, columnCount } = selection;
    return { rowOffset, columnOffset, rowCount, columnCount };
  }
  return isTable ? { rowCount: 1, columnCount: 1 } : undefined; // its sheets are all that is asked for
}

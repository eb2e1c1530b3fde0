/*
 * Turns a requested path into a checked document path with a known format, and gives errors as
 * JSON with a code. execute validates the input and hands it to the subclass's executeTyped, which
 * is expected to call resolveDocument first and to use isAnswer to tell a resolved document from a
 * finished error. Reading, windowing and showing are left to the services given to the
 * constructor.
 */
import { realpath } from 'node:fs/promises';
import type { z } from 'zod';
import { isRecord } from '../../../shared/is-record.ts';
import {
  type PageFormat,
  previewDocumentFormatOf,
  previewPageFormatOf,
  type TableFormat,
} from '../../../shared/preview-formats.ts';
import type { ToolExecutionContext, ToolExecutionResult, ToolInput } from '../../tool-execution/contracts.ts';
import { FileTool, type FileToolTransport } from '../file-tool.ts';

/**
 * The part of a table to extract. For page formats read_document passes none.
 */
export interface DocumentWindow {
  readonly rowOffset?: number | undefined;
  readonly columnOffset?: number | undefined;
  readonly rowCount: number;
  readonly columnCount: number;
}

/** The one place in which documents are read, held for one call. */
export interface DocumentPreviewLease {
  /**
   * The read tool passes this signal, not the caller's, to the file read and checks it around the
   * parsing.
   */
  readonly signal: AbortSignal;
  readonly parse: (
    bytes: Uint8Array,
    format: TableFormat | PageFormat,
    index: number,
    window?: DocumentWindow,
  ) => Promise<unknown>;
  /**
   * Owed by whoever acquired the lease, also when reading or parsing throws, hence the finally in
   * read_document.
   */
  readonly release: () => void;
}

/** What the document tools ask of those who read and show documents. Their errors carry a code and a message. */
export interface DocumentServices {
  acquireDocumentPreview(owner: string, controller: AbortController): Promise<DocumentPreviewLease>;
  readDocumentFile(path: string, signal: AbortSignal): Promise<Uint8Array>;
  selectDocumentWindow(path: string, document: unknown, selection: unknown): ToolExecutionResult;
  openDocumentPanel(path: string, context: ToolExecutionContext): Promise<ToolExecutionResult>;
}

export const codedToolError = (code: string, message: string): ToolExecutionResult => ({
  output: JSON.stringify({ ok: false, error: code, message }),
  isError: true,
});

/** What other parts of the host answer, in the form of these tools. */
export function converted(code: string, { output }: ToolExecutionResult): ToolExecutionResult {
  // The whole output is the fallback. An output of {"error":"denied"} gives the message "denied",
  // while plain text, or JSON without a string under `error`, is passed on unchanged.
  let message = output;
  try {
    const answer: unknown = JSON.parse(output);
    if (isRecord(answer) && typeof answer['error'] === 'string') message = answer['error'];
  } catch {
    // it is a text
  }
  return codedToolError(code, message);
}

const URL_SCHEME = /^[a-z][a-z\d+.-]*:\/\//i;

export interface ResolvedDocument {
  readonly transport: FileToolTransport & { kind: 'local' | 'broker' };
  /** On this host the real one. */
  readonly path: string;
  readonly format: TableFormat | PageFormat;
  readonly isTable: boolean;
}

export abstract class DocumentTool<Schema extends z.ZodType> extends FileTool<Schema> {
  readonly category = 'read';
  protected readonly services: DocumentServices;
  protected abstract readonly invalidInput: string;

  constructor(services: DocumentServices) {
    super();
    this.services = services;
  }

  override isReadOnly(): boolean {
    return true;
  }

  /**
   * Invalid input is answered with the subclass's own message in coded form and never reaches
   * executeTyped. Valid input arrives there parsed, with its defaults filled in.
   */
  override async execute(input: ToolInput, context: ToolExecutionContext): Promise<ToolExecutionResult> {
    const parsed = this.inputSchema.safeParse(input);
    return parsed.success
      ? this.executeTyped(parsed.data, context)
      : codedToolError('invalid-arguments', this.invalidInput);
  }

  /** The document, or the answer that there is none to read. */
  protected async resolveDocument(
    input: ToolInput & { path: string },
    context: ToolExecutionContext,
  ): Promise<ResolvedDocument | ToolExecutionResult> {
    if (URL_SCHEME.test(input.path)) return codedToolError('not-a-file', 'A concrete local file path is required');
    const transport = await this.executionTransport(input, context);
    if (transport.kind === 'failure') return converted('unsupported-route', transport.result);
    const resolved = this.resolveExecutionPath(input.path, context, transport);
    if (!resolved.ok) return converted('not-a-file', resolved.error);
    let path = resolved.value;
    if (transport.kind === 'local') {
      const refused = this.ensureAllowed(path, context, 'read');
      if (refused) return converted('access-denied', refused);
      try {
        // Done only for local paths, since a container path means nothing to this file system. A
        // missing file fails here too, so it is reported as read-failed rather than as an
        // unsupported format.
        path = await realpath(path);
      } catch {
        return codedToolError('read-failed', 'Document could not be read');
      }
      // A link within the project may lead out of it.
      const refusedTarget = this.ensureAllowed(path, context, 'read');
      if (refusedTarget) return converted('access-denied', refusedTarget);
    }
    // The format is taken from the path after links are followed: a link a.csv that leads to b.pdf
    // is judged as b.pdf. The table formats are asked first, and their answer alone sets isTable.
    const table = previewDocumentFormatOf(path);
    const format = table ?? previewPageFormatOf(path);
    if (!format) return codedToolError('unsupported-format', 'Unsupported document format');
    return { transport, path, format, isTable: table !== undefined };
  }
}

/**
 * Works because neither ResolvedDocument nor a byte array has an `output` property. Adding one to
 * ResolvedDocument would make documents pass for answers.
 */
export const isAnswer = (value: object): value is ToolExecutionResult => 'output' in value;

/*
 * Hands a document to the panel service once it is known to be a regular file on this host.
 * resolveDocument makes the path, access and format checks first, and its refusals are returned as
 * they are. The contents are not read here.
 */
import { stat } from 'node:fs/promises';
import { z } from 'zod';
import type { ToolExecutionContext, ToolExecutionResult } from '../../tool-execution/contracts.ts';
import { codedToolError, DocumentTool, isAnswer } from './document-tool.ts';

const openDocumentInput = z.strictObject({ path: z.string().min(1) });

export class OpenDocumentTool extends DocumentTool<typeof openDocumentInput> {
  readonly name = 'open_document';
  readonly inputSchema = openDocumentInput;
  protected readonly invalidInput = 'A document path is required';
  readonly description =
    "Present a local CSV, TSV, XLSX, XLS, ODS, PDF, PPTX, DOCX, ODT, HWP or HWPX to the user. HWP and HWPX require the optional document engine and compatible import runtime, and are not supported on macOS yet. The user's document setting chooses direct side-panel opening or a clickable file link. Uses ordinary read permissions without an additional prompt. Does not feed document contents to the model. Requires the originating foreground session; unavailable headless or for isolated guest paths.";

  protected async executeTyped(
    input: z.infer<typeof openDocumentInput>,
    context: ToolExecutionContext,
  ): Promise<ToolExecutionResult> {
    const document = await this.resolveDocument(input, context);
    if (isAnswer(document)) return document;
    const { transport, path } = document;
    // Must come before stat: the path belongs to the container, and looking it up here would ask
    // about a different file on the host.
    if (transport.kind === 'broker') {
      return codedToolError('unsupported-route', 'Guest documents cannot be opened in the host panel');
    }
    // A failed stat, as when the file vanished after its path was resolved, becomes undefined and
    // gets the same answer as a directory.
    const status = await stat(path).catch(() => undefined);
    if (!status?.isFile()) return codedToolError('not-a-file', 'Document must be a regular file');
    return this.services.openDocumentPanel(path, context);
  }
}

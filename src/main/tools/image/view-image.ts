/*
 * Turns a path into a resized copy of the picture there, plus a JSON text of facts about it. A
 * local path passes the host's read check and is prepared from the file. For a container the bytes
 * are fetched through the broker first and prepared from memory. Both ways end in one helper,
 * which separates the picture from the facts and makes an error result of whatever the preparation
 * throws.
 */
import { z } from 'zod';
import { errorMessageOf } from '../../../shared/error-message.ts';
import { ImagePreparationLimits, type PreparedImage } from '../../../shared/image-preparation.ts';
import { resolveWorkloadBrokerExecutorCeilingMs, TOOL_TIMEOUT_POLICY } from '../../../shared/tool-timeout-policy.ts';
import type { ToolExecutionContext, ToolExecutionResult } from '../../tool-execution/contracts.ts';
import { toolErrorResult } from '../../tool-execution/registry/tool-record.ts';
import { FileTool, type FileToolTransport } from '../file-tool.ts';
import { prepareImageBytes, prepareImageFile } from './prepare-image.ts';

const { maxInputBytes, maxOutputBytes, maxDimension } = ImagePreparationLimits;

/**
 * Both limits can only be lowered by the caller, since the schema caps them at the shared maximum.
 * Unknown keys are refused.
 */
const viewImageInput = z.strictObject({
  path: z.string().min(1),
  maxBytes: z.int().min(1).max(maxOutputBytes).optional(),
  maxDimension: z.int().min(1).max(maxDimension).optional(),
});

type Input = z.infer<typeof viewImageInput>;

export class ViewImageTool extends FileTool<typeof viewImageInput> {
  readonly name = 'view_image';
  readonly category = 'read';
  readonly awaitCancellationSettlement = true;
  readonly inputSchema = viewImageInput;
  readonly description =
    'Read and validate a local PNG, JPEG, GIF or WebP image and return a resized visual copy. The source is unchanged. The first frame is shown with orientation corrected. Optional maxBytes and maxDimension request a smaller result after a transport size error. Other formats must first be converted with an available image conversion tool.';

  override isReadOnly(): boolean {
    return true;
  }

  /**
   * In a container the file is read first and prepared afterwards, so the ceiling is the sum of
   * both times. With only one of them a slow read could use up the time meant for the preparation.
   */
  override resolveHostCeilingMs(): number {
    const { workloadBrokerFileOperationMs, imagePreparationMs } = TOOL_TIMEOUT_POLICY;
    return resolveWorkloadBrokerExecutorCeilingMs(workloadBrokerFileOperationMs) + imagePreparationMs;
  }

  protected async executeTyped(input: Input, context: ToolExecutionContext): Promise<ToolExecutionResult> {
    const transport = await this.executionTransport(input, context);
    if (transport.kind === 'failure') return transport.result;
    const path = this.resolveExecutionPath(input.path, context, transport);
    if (!path.ok) return path.error;
    // Must branch off here: the path now names a file in the container, and the check below judges
    // paths of this host.
    if (transport.kind === 'broker') return this.#viewInContainer(path.value, input, context, transport);
    const refused = this.ensureAllowed(path.value, context, 'read');
    if (refused) return refused;
    // Hands the folder rules of the call on to the preparation, with absent settings spelled out
    // as an empty list and false.
    const scope = {
      cwd: context.cwd,
      extraAllowedDirectories: [...(context.extraAllowedDirectories ?? [])],
      blockReadsOutsideWorkingDirectories: context.blockReadsOutsideWorkingDirectories === true,
    };
    return shown(path.value, () => prepareImageFile(path.value, scope, optionsOf(input), context.abortSignal));
  }

  async #viewInContainer(
    path: string,
    input: Input,
    context: ToolExecutionContext,
    transport: FileToolTransport & { kind: 'broker' },
  ): Promise<ToolExecutionResult> {
    // The limit here is the one for input. The caller's maxBytes concerns the finished copy, and a
    // source larger than that may still shrink to fit.
    const answer: ToolExecutionResult & { data?: string } = await this.send(
      transport,
      'file.read_binary',
      { path, maxBytes: maxInputBytes },
      context,
    );
    if (answer.isError) return answer;
    // The field is optional, so success does not prove that bytes came. Without this check
    // Buffer.from would throw outside the try block of shown.
    if (answer.data === undefined) return toolErrorResult('binary response was missing validated image bytes');
    const bytes = Buffer.from(answer.data, 'base64');
    return shown(path, () => prepareImageBytes(bytes, optionsOf(input), context.abortSignal));
  }
}

const optionsOf = ({ maxBytes, maxDimension: side }: Input) => ({ maxBytes, maxDimension: side });

/**
 * Takes a function instead of a promise, so that the preparation starts inside the try block and a
 * throw at its start is caught too.
 */
async function shown(path: string, prepare: () => Promise<PreparedImage>): Promise<ToolExecutionResult> {
  try {
    // The base64 data goes into the image alone. Left among the facts, it would be written into
    // the text output as well.
    const { data, ...facts } = await prepare();
    const { mimeType, bytes, width, height } = facts;
    const image = { data, mimeType, bytes, width, height };
    return { output: JSON.stringify({ path, ...facts, loaded: true }), isError: false, image };
  } catch (error) {
    return toolErrorResult(`view_image: ${errorMessageOf(error)}`);
  }
}

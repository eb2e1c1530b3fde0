import { t } from '../../i18n/runtime.ts';
import { fenceAttrValue, neutralizeFenceClose } from '../../shared/fence-text.ts';
import type { ToolUse, ToolUseResult } from './contracts.ts';
import { trimOversizedToolResult } from './history/token-estimate.ts';
import { discoverDirectoryInstructions, type InstructionLayer } from './loop-operations.ts';
import type { Turn } from './turn/turn-state.ts';

// A folder may hold instructions of its own. They join the first file that is read there, so that only the parts of a
// project that the agent works in take room in the conversation.
const FENCE = 'qor-project-agents-context';
const INSTRUCTION_BYTES_PER_TURN = 64 * 1024;

export interface AttachedInstructions {
  text: string;
  attached: { source: string; bytes: number }[];
}

export function attachProjectAgentsContext(
  { loop, attachedInstructions }: Turn,
  { name, input }: ToolUse,
  { content, is_error: isError }: ToolUseResult,
): AttachedInstructions | undefined {
  const root = loop.sessionProjectRoot;
  const { path } = input;
  if (!root || isError || typeof path !== 'string' || path === '') return undefined;
  if (loop.toolRegistry.findByName(name)?.source !== 'builtin' || trimOversizedToolResult(content).truncated) {
    return undefined;
  }

  const layers = discoverDirectoryInstructions(root, path, new Set(attachedInstructions.keys()), {
    gitIgnoreVerdicts: loop.gitIgnoreVerdicts,
  });
  let budget = INSTRUCTION_BYTES_PER_TURN - [...attachedInstructions.values()].reduce((sum, bytes) => sum + bytes, 0);
  const blocks: string[] = [];
  const attached: AttachedInstructions['attached'] = [];
  for (const layer of layers) {
    const block = fitProjectAgentsContext([content, ...blocks].join('\n\n'), layer, budget);
    if (block === undefined) break;
    const bytes = Buffer.byteLength(block);
    budget -= bytes;
    blocks.push(block);
    attached.push({ source: layer.relativePath, bytes });
    attachedInstructions.set(layer.relativePath, bytes);
  }
  return blocks.length > 0 ? { text: blocks.join('\n\n'), attached } : undefined;
}

export function formatProjectAgentsContext(path: string, content: string, truncated: boolean, cut: boolean): string {
  const note = cut
    ? t('be_systemPromptBuilder.directoryAgentsContextCut', { path })
    : truncated
      ? t('be_systemPromptBuilder.projectAgentsContextTruncated')
      : undefined;
  return [
    `<${FENCE} source="${fenceAttrValue(path, 1_024)}" trust="project-provided">`,
    t('be_systemPromptBuilder.directoryAgentsContextIntro', { path }),
    t('be_systemPromptBuilder.projectAgentsContextProvenance'),
    '',
    neutralizeFenceClose(content, FENCE),
    ...(note === undefined ? [] : ['', note]),
    `</${FENCE}>`,
  ].join('\n');
}

/** As many of the file's lines as fit, or nothing. A result that outgrows its cap would reach the model as a stub. */
export function fitProjectAgentsContext(before: string, layer: InstructionLayer, budget: number): string | undefined {
  const { relativePath, content, truncated } = layer;
  const fits = (block: string) =>
    Buffer.byteLength(block) <= budget && !trimOversizedToolResult(`${before}\n\n${block}`).truncated;
  const whole = formatProjectAgentsContext(relativePath, content, truncated, false);
  if (fits(whole)) return whole;

  const lines = content.split('\n');
  const cutTo = (count: number) =>
    formatProjectAgentsContext(relativePath, lines.slice(0, count).join('\n'), truncated, true);
  let low = 0;
  let high = lines.length - 1;
  while (low < high) {
    const middle = Math.ceil((low + high) / 2);
    if (fits(cutTo(middle))) low = middle;
    else high = middle - 1;
  }
  return low > 0 ? cutTo(low) : undefined;
}

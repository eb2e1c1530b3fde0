import type { Translate } from '../../../i18n/runtime.ts';

/** One command of a terminal with what it wrote. */
export interface AttachedBlock {
  id: number;
  output: string;
  cwd: string | null;
  status: 'running' | 'done';
  exitCode: number | null;
  startedAt: number;
  endedAt: number | null;
}

/** The text that brings a command and its output into a message. */
export function formatTerminalBlockAttachment(
  block: AttachedBlock,
  tab: { label: string; id: string },
  t: Translate,
): string {
  const { id, output, cwd, startedAt, endedAt } = block;
  const header = t('terminalBlocks.attachmentHeader', {
    tab: `${tab.label} · ${tab.id} · #${id}`,
    status: blockStatusText(block, t),
    duration:
      endedAt === null
        ? t('terminalBlocks.running')
        : t('terminalBlocks.durationSeconds', { seconds: Math.round((endedAt - startedAt) / 100) / 10 }),
    cwd: cwd ?? t('terminalBlocks.cwdUnknown'),
  });
  // A fence ends at the next run of as many marks, so it is longer than any run in the output.
  const longest = Math.max(0, ...(output.match(/`+/g) ?? []).map(({ length }) => length));
  const fence = '`'.repeat(Math.max(3, longest + 1));
  return `${header}\n${fence}console\n${output}\n${fence}`;
}

function blockStatusText({ status, exitCode }: Pick<AttachedBlock, 'status' | 'exitCode'>, t: Translate): string {
  if (status === 'running') return t('terminalBlocks.running');
  return exitCode ? t('terminalBlocks.exited', { code: exitCode }) : t('terminalBlocks.done');
}

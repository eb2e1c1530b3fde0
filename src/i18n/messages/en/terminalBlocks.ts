/**
 * Builds the attachment header from fragments, for example "From Build (exit code 1, 3 s, in an
 * unknown folder)".
 */
export default {
  'terminalBlocks.attachmentHeader': 'From {tab} ({status}, {duration}, in {cwd})',
  'terminalBlocks.running': 'running',
  'terminalBlocks.done': 'done',
  'terminalBlocks.exited': 'exit code {code}',
  'terminalBlocks.durationSeconds': '{seconds} s',
  'terminalBlocks.cwdUnknown': 'an unknown folder',
};

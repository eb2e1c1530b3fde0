// The path texts that one operand may name.
import { refuse } from './transfer-values.ts';

const STREAMS = new Set(['cat', 'sed', 'awk', 'head', 'tail', 'sort', 'diff', 'tee']);
const AWKS = new Set(['awk', 'gawk', 'mawk', 'nawk']);
/** A value that is glued to an option can start this far into the word. */
const MAX_CLUSTER = 32;

function fileAddressPath(address: string): string[] {
  const [, path] = /^file:(?:\/\/(?:localhost)?(?=\/))?([^?#\0\r\n]*)$/i.exec(address) ?? [];
  if (path === undefined || path.startsWith('//') || /[[\]{}]/.test(address)) refuse(`file address: ${address}`);
  let decoded: string;
  try {
    decoded = decodeURIComponent(path);
  } catch {
    return refuse(`file address: ${address}`);
  }
  if (!decoded || /[\0\r\n\\]/.test(decoded)) refuse(`file address: ${address}`);
  return [process.platform === 'win32' ? decoded.replace(/^\/(?=[A-Za-z]:)/, '') : decoded];
}

/** curl makes several addresses of one with brackets or braces, and one of them may be a file. */
export const mayHideFileAddress = (word: string): boolean =>
  /[[{]/.test(/^file:/i.test(word) ? word : word.slice(0, Math.max(word.indexOf('://'), 0)));

export function operandPathCandidates(operand: string, optionsCarryValues: boolean, commandName: string): string[] {
  if (commandName === 'curl' || commandName === 'wget') {
    if (/^file:/i.test(operand)) return commandName === 'curl' ? fileAddressPath(operand) : [];
    if (commandName === 'curl' && mayHideFileAddress(operand)) refuse(`address: ${operand}`);
    if (/^[a-z][a-z\d+.-]*:\/\//i.test(operand)) return [];
  }
  if (operand === '-' && STREAMS.has(commandName)) return [];
  if (optionsCarryValues && operand.startsWith('-') && operand !== '-') return optionValueCandidates(operand);
  const assigned = AWKS.has(commandName) && /^[A-Za-z_]\w*=([^]*)$/.exec(operand)?.[1];
  if (assigned) return [assigned];
  if (commandName === 'dd' && /^[io]f=/.test(operand)) return [operand.slice(3)];
  return [operand];
}

/** Behind "=", or behind any letter of a cluster. */
function optionValueCandidates(option: string): string[] {
  if (option.startsWith('--')) {
    const equals = option.indexOf('=');
    return equals < 0 ? [] : [option.slice(equals + 1)].filter(Boolean);
  }
  if (/^-\d+$/.test(option)) return []; // a count
  const letters = /^-([A-Za-z\d]*)/.exec(option)![1]!.length;
  const last = Math.min(letters + 1, option.length - 1, MAX_CLUSTER);
  return Array.from({ length: Math.max(0, last - 1) }, (_, i) => option.slice(i + 2));
}

/*
 * Turns a line typed in the chat into a typed permission command, without carrying it out. The
 * origin is checked first, then the first word picks an entry of PARSERS, and that parser reads
 * the rest. Failures come back as values of PermissionSlash, so a caller branches on kind.
 */
import { isUserKeyboardOrigin } from '../../../shared/chat-origin.ts';
import { stripLeadingSlash } from '../../../shared/fence-text.ts';
import {
  parsePermissionAllowCommand,
  parsePermissionAuditCommand,
  parsePermissionDirCommand,
  parsePermissionHooksCommand,
  parsePermissionModeCommand,
  parsePermissionReviewerCommand,
  parsePermissionRulesCommand,
  type SlashParseError,
} from './permission-slash-parser.ts';

const PARSERS = {
  audit: parsePermissionAuditCommand,
  dir: parsePermissionDirCommand,
  reviewer: parsePermissionReviewerCommand,
  mode: parsePermissionModeCommand,
  rules: parsePermissionRulesCommand,
  hooks: parsePermissionHooksCommand,
  allow: parsePermissionAllowCommand,
} as const;

type Kind = keyof typeof PARSERS;
/**
 * A union with one member for each kind, so that checking kind also narrows cmd to what that
 * parser returns, without its error.
 */
type ParsedCommand = {
  [K in Kind]: {
    readonly kind: K;
    readonly cmd: Exclude<ReturnType<(typeof PARSERS)[K]>, SlashParseError>;
    readonly needsModal: false;
  };
}[Kind];

export type PermissionSlash =
  | ParsedCommand
  | { readonly kind: 'show-current'; readonly needsModal: false }
  | { readonly kind: 'parse-error'; readonly error: string }
  | { readonly kind: 'rejected-non-user-origin'; readonly sanitized: string };

/** Only the user's own keyboard commands permissions. What anybody else sends is not even read. */
export function dispatchPermissionSlash(input: string, inputOrigin: string | undefined): PermissionSlash {
  if (!isUserKeyboardOrigin(inputOrigin)) {
    return { kind: 'rejected-non-user-origin', sanitized: stripLeadingSlash(input) };
  }
  const text = input.trim();
  // The blank after the word keeps '/allowance' out.
  if (text === '/allow' || text.startsWith('/allow ')) return parsed('allow', text.slice('/allow'.length));
  if (text === '/permission') return { kind: 'show-current', needsModal: false };
  if (!text.startsWith('/permission ')) {
    return { kind: 'parse-error', error: 'input does not match /permission ... grammar' };
  }
  // 'mode auto --durable' gives the word 'mode' and the arguments 'auto --durable'. The arguments
  // may span several lines.
  const [, word = '', args = ''] = /^(\S+)\s*([^]*)$/.exec(text.slice('/permission '.length).trim()) ?? [];
  // hasOwn keeps inherited names such as 'constructor' from passing for a subcommand. 'allow' has
  // a parser but is reached only as '/allow'.
  if (word !== 'allow' && Object.hasOwn(PARSERS, word)) return parsed(word as Kind, args);
  const error = `unknown subcommand '${word}' — expected mode|dir|reviewer|rules|hooks|audit`;
  return { kind: 'parse-error', error };
}

/**
 * The cast is needed because the compiler can't tie the result of PARSERS[kind] to that same kind.
 */
function parsed(kind: Kind, args: string): PermissionSlash {
  const cmd = PARSERS[kind](args);
  return 'error' in cmd
    ? { kind: 'parse-error', error: cmd.error }
    : ({ kind, cmd, needsModal: false } as ParsedCommand);
}

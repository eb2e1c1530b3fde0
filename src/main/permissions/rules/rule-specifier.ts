/*
 * Turns rule texts into typed records and back, and matches MCP tools and edited paths against
 * them. parseRuleSpecifier picks a parser by the word before the parenthesis, which returns a
 * record or throws a RuleSpecifierError with the reason. Parsing and then formatting gives the
 * canonical text by which rules can be compared. Typed input has its own entrance, which tidies
 * first and returns the text instead of throwing when it is no rule.
 */
import { compileGlobMatcher } from '../../../shared/glob.ts';
import { formatHostPattern, type HostPattern, parseHostPattern } from './host-pattern.ts';
import { RuleSpecifierError } from './rule-specifier-error.ts';
import { quoteAfter, type ShellRuleWords, shellRuleWords } from './shell-rule-words.ts';

// The one language in which the user's rules are written, stored and compared. A rule has one text alone, so two spellings
// of it never stand side by side, and nothing is read into what isn't clear.

export interface ShellRuleSpecifier extends ShellRuleWords {
  readonly kind: 'bash' | 'powershell';
}

export interface EditRuleSpecifier {
  readonly kind: 'edit';
  readonly path: string;
  /** The folder and all that is in it. */
  readonly recursive: boolean;
}

export interface HostRuleSpecifier extends HostPattern {
  readonly kind: 'webfetch' | 'network';
}

export interface McpRuleSpecifier {
  readonly kind: 'mcp';
  readonly server: string;
  /** All of the server's when absent. */
  readonly tool?: string;
}

export type RuleSpecifier = ShellRuleSpecifier | EditRuleSpecifier | HostRuleSpecifier | McpRuleSpecifier;

const MAX_RULE = 2_048;
/**
 * The body runs to the last parenthesis, so it may hold others. [^] takes line breaks too, which
 * leaves it to the parser of the kind to refuse them.
 */
const SHAPE = /^(Bash|PowerShell|Edit|WebFetch|Network|Mcp)\(([^]*)\)$/;
const SHELL_SHAPE = /^(Bash|PowerShell)\(([^]*)\)$/;
const DRIVE = /^[a-z]:\//i;
const MCP_ID = /^\w[\w.-]*$/;
const NUMERIC_LABEL = /(?:^|\.)(?:\d+|0x[\da-f]*)$/;

/** Older patterns name a tool instead. */
export const isRuleSpecifier = (pattern: string): boolean => /^[a-z]+\(/i.test(pattern);

export function parseRuleSpecifier(value: unknown): RuleSpecifier {
  if (typeof value !== 'string') throw new RuleSpecifierError(String(value), 'not a string');
  // Only the first 64 characters go into the error, or the message would be as long as the rule.
  if (value.length > MAX_RULE) throw new RuleSpecifierError(value.slice(0, 64), 'too long');
  // A text of no known shape leaves kind undefined and ends in the default branch.
  const [, kind, body = ''] = SHAPE.exec(value) ?? [];
  switch (kind) {
    case 'Bash':
      return { kind: 'bash', ...shellRuleWords(value, body, 'bash') };
    case 'PowerShell':
      return parsePowerShell(value, body);
    case 'Edit':
      return parseEdit(value, body);
    case 'WebFetch':
      if (!body.startsWith('domain:')) throw new RuleSpecifierError(value, 'expected WebFetch(domain:<host>)');
      return { kind: 'webfetch', ...parseHostPattern(value, body.slice('domain:'.length)) };
    case 'Network':
      return parseNetwork(value, body);
    case 'Mcp':
      return parseMcp(value, body);
    default:
      throw new RuleSpecifierError(
        value,
        'expected Bash(...), PowerShell(...), Edit(...), WebFetch(domain:...), Network(...), Mcp(...)',
      );
  }
}

function parsePowerShell(rule: string, body: string): RuleSpecifier {
  const words = shellRuleWords(rule, body, 'powershell');
  if (words.tokens[0] === '.') throw new RuleSpecifierError(rule, 'the dot-source operator is not a command');
  return { kind: 'powershell', ...words };
}

function parseEdit(rule: string, body: string): RuleSpecifier {
  // Done before the checks, so that they and the stored text see one spelling of separators and
  // accents.
  const written = body.replaceAll('\\', '/').normalize('NFC');
  const refuse = (reason: string) => new RuleSpecifierError(rule, reason);
  if (written.split('/').some((segment) => segment.includes('**') && segment !== '**')) {
    throw refuse('** must be a whole path segment');
  }
  const recursive = written.endsWith('/**');
  const path = recursive ? written.slice(0, -'/**'.length) || '/' : written;
  // A colon is accepted only in a path that begins with a drive, as C:/work does.
  if (path === '' || path.startsWith('~') || (path.includes(':') && !DRIVE.test(path))) throw refuse('invalid path');
  // oxlint-disable-next-line no-control-regex
  if (/[[\]{}\r\n\0]/.test(path)) throw refuse('unsupported path syntax');
  if (path.includes('//')) throw refuse('path must be normalized');
  if (path.split('/').some((segment) => segment === '.' || segment === '..')) {
    throw refuse('path must be normalized (no . or .. segments)');
  }
  // The root is the one path that may end with a slash.
  if (path.length > 1 && path.endsWith('/')) throw refuse('path must not end with a separator');
  return { kind: 'edit', path, recursive };
}

function parseNetwork(rule: string, body: string): RuleSpecifier {
  const pattern = parseHostPattern(rule, body);
  if (NUMERIC_LABEL.test(pattern.host)) {
    throw new RuleSpecifierError(
      rule,
      'an IP address is not a host name; a Network(...) rule names a host (an address literal is never matched by one)',
    );
  }
  return { kind: 'network', ...pattern };
}

function parseMcp(rule: string, body: string): RuleSpecifier {
  const colon = body.indexOf(':');
  const server = colon < 0 ? body : body.slice(0, colon);
  // The cut is at the first colon, so a second one falls into the tool name and is refused there.
  // "srv:" gives an empty tool, not an absent one, and so is refused instead of meaning all tools
  // of srv.
  const tool = colon < 0 ? undefined : body.slice(colon + 1);
  if (!MCP_ID.test(server)) throw new RuleSpecifierError(rule, 'invalid MCP server id');
  if (tool === undefined) return { kind: 'mcp', server };
  if (!MCP_ID.test(tool)) throw new RuleSpecifierError(rule, 'invalid MCP tool name');
  return { kind: 'mcp', server, tool };
}

export function formatRuleSpecifier(rule: RuleSpecifier): string {
  switch (rule.kind) {
    case 'bash':
    case 'powershell': {
      // The wildcard is held apart from the tokens, so its star has to be put back at the end.
      const words = [...rule.tokens, ...(rule.wildcard ? ['*'] : [])].join(' ');
      return `${rule.kind === 'bash' ? 'Bash' : 'PowerShell'}(${words})`;
    }
    case 'edit':
      return `Edit(${rule.recursive ? `${rule.path === '/' ? '' : rule.path}/**` : rule.path})`;
    case 'webfetch':
      return `WebFetch(domain:${formatHostPattern(rule)})`;
    case 'network':
      return `Network(${formatHostPattern(rule)})`;
    case 'mcp':
      return `Mcp(${rule.server}${rule.tool === undefined ? '' : `:${rule.tool}`})`;
  }
}

export const canonicalRuleSpecifier = (value: unknown): string => formatRuleSpecifier(parseRuleSpecifier(value));

/** Tidies what somebody typed. It may still be no rule. */
export function normalizeRuleSpecifierInput(input: string): string {
  const text = input.trim();
  const [, kind, body] = SHELL_SHAPE.exec(text) ?? [];
  // Other kinds are only trimmed, since a blank in an Edit rule may belong to the path.
  if (kind === undefined || body === undefined) return text;
  const tidied = `${kind}(${collapseBlanks(body.trim())})`;
  try {
    return canonicalRuleSpecifier(tidied);
  } catch {
    // The error is dropped here, so a caller that needs a valid rule still has to parse the
    // result.
    return tidied;
  }
}

function collapseBlanks(body: string): string {
  let text = '';
  let quote: string | undefined;
  for (const character of body) {
    // quote is the state before this character. In a run of space, tab, space outside quotes the
    // first blank adds one space, and the others find it there and add nothing.
    const isBlank = quote === undefined && (character === ' ' || character === '\t');
    if (!isBlank) text += character;
    else if (!text.endsWith(' ')) text += ' ';
    quote = quoteAfter(quote, character);
  }
  return text;
}

export const matchesMcpTool = (rule: McpRuleSpecifier, server: string, tool: string): boolean =>
  rule.server === server && (rule.tool === undefined || rule.tool === tool);

/** `absolutePath`: the rule's path, made absolute against a folder. */
export function matchesEditRulePath({ recursive }: EditRuleSpecifier, absolutePath: string, path: string): boolean {
  if (compileGlobMatcher(absolutePath)(path)) return true;
  return recursive && compileGlobMatcher(`${absolutePath.replace(/\/$/, '')}/**`)(path);
}

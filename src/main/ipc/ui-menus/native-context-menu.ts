/*
 * Checks a page's request for a context menu against a fixed list of commands per kind of thing
 * clicked. The request passes whole or not at all: the place, the kind and the commands must all
 * hold, and the result then carries the commands without repeats. The check of request id and
 * coordinates stands apart as `parseMenuPlace`, because menus with items made up by the page need
 * it as well.
 */
import type { NativeContextMenuRequest } from '../../../contract/types/ui.ts';
import { isRecord } from '../../../shared/is-record.ts';

// A page names the commands that it can perform for what was clicked. Their labels are ours: no page writes into a menu that
// looks like the application's own.
const COMMANDS = {
  conversation: [
    'conversation.open',
    'conversation.open-split',
    'conversation.mark-read',
    'conversation.mark-unread',
    'conversation.rename',
    'conversation.share',
    'conversation.copy',
    'conversation.archive',
    'conversation.unarchive',
    'conversation.delete',
    'conversation.pin',
    'conversation.unpin',
    'conversation.import',
  ],
  project: [
    'project.new-chat',
    'project.pin',
    'project.unpin',
    'project.edit',
    'project.archive',
    'project.unarchive',
    'project.reveal',
    'project.remove',
    'project.add',
  ],
  'workspace-entry': ['workspace.open', 'workspace.reveal', 'workspace.copy-path', 'workspace.copy-relative-path'],
  'command-item': ['command.activate', 'command.copy'],
  'action-item': ['action.open-system', 'action.copy-url', 'action.copy-path'],
} as const;

/**
 * The key type is `unknown` so that a `kind` straight from the page can be looked up before it is
 * checked. A Map also finds nothing for a name such as `toString`, which a plain object would
 * inherit.
 */
export const NATIVE_CONTEXT_COMMANDS: ReadonlyMap<unknown, readonly string[]> = new Map(Object.entries(COMMANDS));

const MAX_COMMANDS = 32;
const MAX_COORDINATE = 100_000;

export interface MenuPlace {
  readonly requestId: string;
  readonly x: number;
  readonly y: number;
}

export function parseMenuPlace(value: Record<string, unknown>): MenuPlace | undefined {
  const { requestId, x, y } = value;
  // `Number.isInteger` is false for anything but a number, and for NaN and fractions, so the cast
  // after it holds. Negative coordinates pass, down to -100000.
  const isPixel = (at: unknown): at is number => Number.isInteger(at) && Math.abs(at as number) <= MAX_COORDINATE;
  if (typeof requestId !== 'string' || !/^[\w-]{1,128}$/.test(requestId) || !isPixel(x) || !isPixel(y))
    return undefined;
  return { requestId, x, y };
}

export function parseNativeContextMenuRequest(value: unknown): NativeContextMenuRequest | undefined {
  if (!isRecord(value)) return undefined;
  const place = parseMenuPlace(value);
  const { kind, commands } = value;
  const allowed = NATIVE_CONTEXT_COMMANDS.get(kind);
  if (!place || !allowed || !Array.isArray(commands)) return undefined;
  // `every` is true for an empty list, so that case has to be refused here. The limit counts
  // repeats too, since they are removed only at the end.
  if (commands.length === 0 || commands.length > MAX_COMMANDS) return undefined;
  if (!commands.every((command) => allowed.includes(command))) return undefined;
  // The Set keeps the order of first mention: open, reveal, open becomes open, reveal.
  return { ...place, kind: kind as string, commands: [...new Set(commands as string[])] };
}

/*
 * Starts, lists and loads sessions by command. The list shows shortened ids, and loading accepts
 * such a beginning as well as a whole id.
 */
import { getLocale, t } from '../../../i18n/runtime.ts';
import { shortSessionId } from '../../../shared/session-ids.ts';
import type { SlashCommand } from './slash-command.ts';

const LISTED_SESSIONS = 10;

/** Goes on in the same project: the command says nothing of another one. */
export async function newCommand({ loop }: SlashCommand): Promise<string> {
  const project = { ...loop.getSessionProjectContext(), isDefault: loop.getSessionProjectIsDefault() };
  await loop.newConversation('main', project);
  return t('be_conversationLoop.cmdNewConversation');
}

export function sessionsCommand({ loop }: SlashCommand): string {
  // The slice keeps to ten even if the loop returns more than it was asked for.
  const sessions = loop.listSessions(LISTED_SESSIONS).slice(0, LISTED_SESSIONS);
  if (sessions.length === 0) return t('be_conversationLoop.cmdSessionsEmpty');
  const lines = sessions.map(({ id, modifiedAt }) => {
    const marker = id === loop.getSessionId() ? t('be_conversationLoop.cmdSessionMarkerCurrent') : '';
    return `- ${shortSessionId(id)}… (${relativeTime(modifiedAt)})${marker}`;
  });
  return t('be_conversationLoop.cmdSessionsList', { max: LISTED_SESSIONS, list: lines.join('\n') });
}

export async function loadCommand({ loop, args }: SlashCommand): Promise<string> {
  const named = args.trim();
  if (named === '') return t('be_conversationLoop.cmdLoadUsage');
  // The list shows the beginning of an id, and people copy what they see.
  const beginning = named.replace(/…$/, '');
  // Asked without a limit, so sessions beyond the ten shown can be loaded too.
  const sessions = loop.listSessions();
  // A whole id wins over a beginning; among several with the same beginning, the first in the list
  // is taken.
  const session = sessions.find(({ id }) => id === beginning) ?? sessions.find(({ id }) => id.startsWith(beginning));
  // A lone ellipsis leaves an empty beginning, which would match every session.
  if (!session || beginning === '') return t('be_conversationLoop.cmdLoadNotFound', { id: named });

  const id = shortSessionId(session.id);
  return (await loop.loadSession(session.id))
    ? t('be_conversationLoop.cmdLoadSuccess', { id, count: loop.getHistory().length })
    : t('be_conversationLoop.cmdLoadFailed', { id });
}

/**
 * Must run from longest to shortest, because the first unit that fits is taken.
 */
const UNITS = [
  ['day', 86_400_000],
  ['hour', 3_600_000],
  ['minute', 60_000],
] as const;

export function relativeTime(date: Date, now = Date.now()): string {
  // A date in the future counts as no time passed.
  const passed = Math.max(0, now - date.getTime());
  const format = new Intl.RelativeTimeFormat(getLocale(), { numeric: 'auto' });
  // 5,400,000 ms is less than a day but at least an hour, and 1.5 is rounded down to 1 hour ago.
  // Under a minute the divisor exceeds the time passed, so the result is 0.
  const [unit, length] = UNITS.find(([, ms]) => passed >= ms) ?? ['second', passed + 1];
  return format.format(-Math.floor(passed / length), unit); // under a minute: now
}

/*
 * Turns untrusted JSON into typed announcements by checking each field and building new objects
 * from the accepted ones. A bad required field drops its whole announcement, while a bad action
 * drops only itself. Nothing here throws for a wrong shape: the parsers answer with undefined or a
 * shorter list.
 */
import type { Announcement, AnnouncementAction, AnnouncementTarget } from '../../shared/announcement.ts';
import { validateExternalUrl } from '../../shared/external-url.ts';
import { isRecord } from '../../shared/is-record.ts';
import { appVersionSatisfiesMin } from '../../shared/semver.ts';
import { parseSettingsNavigationPath } from '../../shared/settings/settings-navigation.ts';

// The list comes from outside. What is not understood is left out: an older application still shows the rest.

const MAX_ANNOUNCEMENTS = 50;
const MAX_ACTIONS = 3;
const MAX_LABEL = 80;

const LEVELS: ReadonlySet<unknown> = new Set<Announcement['level']>([
  'critical',
  'error',
  'warning',
  'success',
  'info',
]);

export function parseAnnouncements(json: unknown, appVersion: string): Announcement[] {
  // Takes both a bare array and an object that wraps it.
  const list = isRecord(json) ? json.announcements : json;
  if (!Array.isArray(list)) return [];
  // The cut comes before parsing, so unreadable entries use up places among the 50.
  return list.slice(0, MAX_ANNOUNCEMENTS).flatMap((entry) => parseAnnouncement(entry, appVersion) ?? []);
}

export function parseAnnouncement(entry: unknown, appVersion: string): Announcement | undefined {
  if (!isRecord(entry)) return undefined;
  const { title, body, level } = entry;
  // Digit strings become numbers, "0012" becoming 12; the check for a safe integer below rejects
  // fractions and ids that would be rounded.
  const id = typeof entry.id === 'string' && /^\d+$/.test(entry.id) ? Number(entry.id) : entry.id;
  const createdAt = entry.created_at ?? entry.createdAt;
  if (typeof id !== 'number' || !Number.isSafeInteger(id)) return undefined;
  if (typeof title !== 'string' || typeof body !== 'string' || typeof createdAt !== 'string') return undefined;
  if (!LEVELS.has(level)) return undefined;
  return {
    id,
    title,
    body,
    level: level as Announcement['level'],
    createdAt,
    startsAt: textOrNull(entry.starts_at ?? entry.startsAt),
    endsAt: textOrNull(entry.ends_at ?? entry.endsAt),
    actions: parseAnnouncementActions(entry.actions, appVersion),
  };
}

const textOrNull = (value: unknown): string | null => (typeof value === 'string' ? value : null);

export function parseAnnouncementActions(list: unknown, appVersion: string): AnnouncementAction[] {
  const actions: AnnouncementAction[] = [];
  for (const entry of Array.isArray(list) ? (list as unknown[]) : []) {
    // Counts accepted actions, so rejected ones before them take no place.
    if (actions.length === MAX_ACTIONS) break;
    if (!isRecord(entry)) continue;
    // Null counts as no minimum. Any other value that is not a string drops the action, since its
    // condition cannot be judged.
    const minimum = entry.min_app_version ?? entry.minAppVersion ?? undefined;
    if (minimum !== undefined && !(typeof minimum === 'string' && appVersionSatisfiesMin(appVersion, minimum)))
      continue;
    const target = parseAnnouncementTarget(entry.target);
    if (target && isLabel(entry.label)) actions.push({ label: entry.label, target });
  }
  return actions;
}

/**
 * Control characters, line breaks among them, are refused, so a label stays on one line. The
 * length is counted in UTF-16 units.
 */
const isLabel = (value: unknown): value is string =>
  typeof value === 'string' && value.trim() !== '' && value.length <= MAX_LABEL && !/\p{Cc}/u.test(value);

export function parseAnnouncementTarget(target: unknown): AnnouncementTarget | undefined {
  if (!isRecord(target)) return undefined;
  if (target.kind === 'settings' && typeof target.path === 'string') {
    const place = parseSettingsNavigationPath(target.path);
    if (!place) return undefined;
    // The section key is left out, not set to undefined, when the path names a tab alone.
    return { kind: 'settings', settingsTab: place.tab, ...(place.section && { settingsSection: place.section }) };
  }
  if (target.kind === 'url') {
    const checked = validateExternalUrl(target.url);
    // Tests and returns the address as the validator gave it back, not the raw input; http is
    // refused even if the validator accepts it.
    if (checked.ok && checked.url.startsWith('https:')) return { kind: 'url', url: checked.url };
  }
  return undefined;
}

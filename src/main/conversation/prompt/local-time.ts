import { realpathSync } from 'node:fs';

// "Friday 2027-01-01 09:30 (Europe/Oslo)". Written without `Intl` where that is possible: its first answer takes 10 ms,
// which a single prompt from a command line would wait for.

const WEEKDAYS = ['Sunday', 'Monday', 'Tuesday', 'Wednesday', 'Thursday', 'Friday', 'Saturday'];
const REGION = /\/zoneinfo\/((?:Africa|America|Antarctica|Asia|Atlantic|Australia|Europe|Indian|Pacific)\/[\w/-]+)$/;

/** Read once: Node, too, keeps to the zone that it found first. */
let systemZone: string | undefined;

export function localTime(now: Date): string {
  const date = [now.getFullYear(), now.getMonth() + 1, now.getDate()].map(twoDigits).join('-');
  const time = [now.getHours(), now.getMinutes()].map(twoDigits).join(':');
  const zone = process.env.TZ === undefined ? (systemZone ??= linkedZone() ?? zoneOfIntl()) : zoneOfIntl();
  return `${WEEKDAYS[now.getDay()]} ${date} ${time} (${zone})`;
}

const twoDigits = (value: number): string => String(value).padStart(2, '0');

const zoneOfIntl = (): string => new Intl.DateTimeFormat().resolvedOptions().timeZone;

/** Where a system names its zone by a link, as most do. */
function linkedZone(): string | undefined {
  try {
    const path = realpathSync('/etc/localtime');
    return /\/zoneinfo\/(?:Etc\/)?UTC$/.test(path) ? 'UTC' : REGION.exec(path)?.[1];
  } catch {
    return undefined;
  }
}

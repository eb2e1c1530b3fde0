import assert from 'node:assert/strict';
import { test } from 'node:test';
import { CHANNELS } from '../../contract/app-contract.ts';
import * as kinds from '../../contract/channel-kinds.ts';
import * as sisterTables from '../../shared/ipc-channels.ts';
import { domains } from './domains.ts';
import { createIpc } from './handle.ts';
import type { Messages } from './messages.ts';
import { DOMAIN_ORDER, type DomainName, type IpcHandlerContext } from './register-ipc.ts';

const groups: Record<string, Record<string, string>> = { ...CHANNELS, ...sisterTables };

// A group is answered by the domain of its name, except these. Where several share one, all of them must be there.
const elsewhere: Record<string, DomainName[]> = {
  askUserQuestion: ['chat'],
  mcp: ['plugins', 'mcp'],
  tour: ['onboarding'],
  dlp: ['audit'],
  logs: ['diagnostics'],
  dev: ['development'],
  sidechat: ['sideChat'],
  marketplaceContent: ['installedContent'],
  PERMISSIONS: ['security', 'permissions', 'judge'],
  ROUTINES: ['routines'],
  ALERTS: ['alerts'],
  WORK_APPROVALS: ['workApprovals'],
  WORK_BOARD: ['workBoard'],
  UI: ['nativeMenus'],
};
const requests = (group: string) => {
  const others: readonly string[] = [
    ...kinds.EVENT_CHANNELS,
    ...kinds.ONE_WAY_CHANNELS,
    ...kinds.SYNCHRONOUS_CHANNELS,
    ...kinds.UNUSED_CHANNELS,
  ];
  return Object.values(groups[group]!).filter((channel) => !others.includes(channel));
};
const ownersOf = (group: string) => elsewhere[group] ?? [group as DomainName];
const asked = Object.keys(groups).filter((group) => requests(group).length > 0);

// Stands for every service at once: a registration only wires things up.
const anything: unknown = new Proxy(() => {}, {
  get: (_target, key) => (key === 'then' || key === Symbol.iterator ? undefined : anything),
  apply: () => anything,
});

test('every group of requests belongs to a domain', () => {
  assert.deepEqual(
    asked.flatMap(ownersOf).filter((owner) => !DOMAIN_ORDER.includes(owner)),
    [],
  );
});

test('a domain that is built answers every request of its channels', () => {
  const answered = new Set<string>();
  const handle = (channel: string) => void answered.add(channel);
  const messages: Messages = { handle, handleSync: handle, on: () => () => {} };
  const windows = { getMainWindow: () => undefined, getAppWindows: () => [] };
  const own = { ...createIpc({ messages, ...windows, auditLogger: undefined }), ...windows };
  const context = new Proxy(own, {
    get: (target, key) => (key in target ? target[key as keyof typeof target] : anything),
  }) as unknown as IpcHandlerContext;

  for (const name of DOMAIN_ORDER) domains[name]?.(context, {});
  const built = asked.filter((group) => ownersOf(group).every((owner) => domains[owner]));
  assert.deepEqual(
    built.flatMap(requests).filter((channel) => !answered.has(channel)),
    [],
  );
});

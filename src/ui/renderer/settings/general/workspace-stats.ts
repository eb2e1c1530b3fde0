/*
 * Counts plugins, tools, agents, skills and roles, reads the marketplace state, and hands the
 * result to React with a loading flag and a refresh. The requests run side by side and a rejected
 * one turns into undefined, so the others still count. The hook passes its last record into the
 * next read, which is how an uncounted value keeps its earlier number.
 */
import { useCallback, useEffect, useRef, useState } from 'react';
import { isRecord } from '../../../../shared/is-record.ts';
import type { QorApi } from '../../qor-api.ts';

export interface WorkspaceStats {
  pluginCount?: number;
  toolCount?: number;
  agentCount?: number;
  skillCount?: number;
  roleCount?: number;
  marketplace?: { configured: boolean; online: boolean };
  lastSyncedAt?: string;
}

interface SourceView {
  enabled: boolean;
  status?: { state?: string };
}

/** A window without a marketplace has no such group. */
export type StatsApi = Pick<
  QorApi,
  'listPluginUiExtensions' | 'listPluginCards' | 'listAgentProfiles' | 'listSkills' | 'listPersonaPromptSummaries'
> & { gitMarketplace?: { listSources: () => Promise<unknown> } };

const lengthOf = (value: unknown): number | undefined => (Array.isArray(value) ? value.length : undefined);
const listOf = (value: unknown, name: string): unknown => (isRecord(value) ? value[name] : undefined);

/** What could not be counted keeps its number from before. */
export async function readWorkspaceStats(api: StatsApi, before: WorkspaceStats): Promise<WorkspaceStats> {
  // The API methods are passed unbound and called without their object, so they must not rely on
  // this. A request that returns undefined, as with no marketplace, yields undefined too.
  const ask = async <T>(request: () => Promise<T> | undefined) => request()?.catch(() => undefined);
  const [extensions, cards, agents, skills, roles, sources] = await Promise.all([
    ask(api.listPluginUiExtensions),
    ask(api.listPluginCards),
    ask(api.listAgentProfiles),
    ask(api.listSkills),
    ask(api.listPersonaPromptSummaries),
    ask(() => api.gitMarketplace?.listSources()),
  ]);
  // Undefined means "not counted", zero is a real count. Cards with 2 tools, 3 tools and no tool
  // list give 5.
  const counts = {
    pluginCount: lengthOf(extensions),
    toolCount: Array.isArray(cards)
      ? cards.reduce((sum: number, card) => sum + (lengthOf(listOf(card, 'tools')) ?? 0), 0)
      : undefined,
    agentCount: lengthOf(listOf(agents, 'agents')),
    skillCount: lengthOf(listOf(skills, 'skills')),
    roleCount: lengthOf(listOf(roles, 'prompts')),
    marketplace: marketplaceOf(sources),
  };
  // Undefined entries must go before the spread, or they would overwrite the earlier numbers.
  const known = Object.entries(counts).filter(([, value]) => value !== undefined);
  return { ...before, ...Object.fromEntries(known), lastSyncedAt: new Date().toISOString() };
}

function marketplaceOf(answer: unknown): WorkspaceStats['marketplace'] {
  if (!isRecord(answer) || answer.ok !== true) return undefined;
  const sources = [answer.value, answer.sources].find(Array.isArray) as SourceView[] | undefined;
  // Without an array the whole group stays undefined. An empty array gives configured false and
  // online false, and one up-to-date source is enough for online.
  const enabled = sources?.filter((source) => source.enabled);
  return (
    enabled && {
      configured: enabled.length > 0,
      online: enabled.some(({ status }) => status?.state === 'up-to-date'),
    }
  );
}

export function useWorkspaceStats(api: StatsApi) {
  const [stats, setStats] = useState<WorkspaceStats>({});
  const [loading, setLoading] = useState(true);
  // Read from a ref so that read depends on api alone. With stats as a dependency, each result
  // would make a new read and start the effect again.
  const latest = useRef(stats);
  const isOpen = useRef(true);
  const read = useCallback(async () => {
    const next = await readWorkspaceStats(api, latest.current);
    if (!isOpen.current) return;
    latest.current = next;
    setStats(next);
    setLoading(false);
  }, [api]);
  useEffect(() => {
    // Set again here because the cleanup clears it, and the effect can run anew when api changes.
    isOpen.current = true;
    void read();
    return () => void (isOpen.current = false);
  }, [read]);
  const refresh = () => {
    setLoading(true);
    void read();
  };
  return { stats, loading, refresh };
}

/*
 * Lists the switches of the application with their defaults, and picks the valid ones out of a
 * stored record.
 */
import { isRecord } from '../is-record.ts';
import { hostPlatform } from '../host-process.ts';
import { isFlag } from './keep-valid.ts';

export interface FeatureFlags {
  idlePreferenceRefresh: boolean;
  idleMemoryConsolidation: boolean;
  subAgentAutonomousWake: boolean;
  a2aLoopbackServer: boolean;
  a2aRemoteRouting: boolean;
  a2aRemoteReceiver: boolean;
  onboardingCompleted?: boolean;
  hostClassifiesRisk: boolean;
  osToolSandbox: boolean;
  windowsShellLocalNetworkAccess: boolean;
  pluginWorkerConfinement: boolean;
  shellEgressAsk: boolean;
}

/**
 * The satisfies clause catches a name that is no flag, but not a flag that is absent from the
 * list. Such a flag would be dropped whenever settings are read.
 */
const FEATURE_FLAGS = [
  'idlePreferenceRefresh',
  'idleMemoryConsolidation',
  'subAgentAutonomousWake',
  'a2aLoopbackServer',
  'a2aRemoteRouting',
  'a2aRemoteReceiver',
  'onboardingCompleted',
  'hostClassifiesRisk',
  'osToolSandbox',
  'windowsShellLocalNetworkAccess',
  'pluginWorkerConfinement',
  'shellEgressAsk',
] as const satisfies readonly (keyof FeatureFlags)[];

/**
 * onboardingCompleted has no default, so it stays absent until it is stored.
 */
export const DEFAULT_FEATURES: Readonly<FeatureFlags> = Object.freeze({
  idlePreferenceRefresh: false,
  idleMemoryConsolidation: false,
  subAgentAutonomousWake: true,
  a2aLoopbackServer: false,
  a2aRemoteRouting: false,
  a2aRemoteReceiver: false,
  hostClassifiesRisk: true,
  osToolSandbox: ['darwin', 'linux', 'win32'].includes(hostPlatform()),
  windowsShellLocalNetworkAccess: false,
  pluginWorkerConfinement: false,
  shellEgressAsk: true,
});

/** Only what is stored: the defaults are laid below it. */
export function normalizeFeatureFlags(stored: unknown): Partial<FeatureFlags> {
  if (!isRecord(stored)) return {};
  // Each flag yields one pair or none. A stored false must be kept, since it may override a
  // default of true; a value such as "yes" is left out.
  return Object.fromEntries(FEATURE_FLAGS.flatMap((flag) => (isFlag(stored[flag]) ? [[flag, stored[flag]]] : [])));
}

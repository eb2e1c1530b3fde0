import { modelCatalog } from './slots/model-catalog.ts';
import { core } from './slots/core.ts';
import { tracing } from './slots/tracing.ts';
import { desktop } from './slots/desktop.ts';
import { settings } from './slots/settings.ts';
import { memory } from './slots/memory.ts';
import { tools } from './slots/tools.ts';
import { auditNotifications } from './slots/audit-notifications.ts';
import { homeNotices } from './slots/home-notices.ts';
import { privacySwitch } from './slots/privacy-switch.ts';
import { sandbox } from './slots/sandbox.ts';
import { permissions } from './slots/permissions.ts';
import { terminals } from './slots/terminals.ts';
import { browser } from './slots/browser.ts';
import { revocations } from './slots/revocations.ts';
import { routinesStore } from './slots/routines-store.ts';
import { pluginRuntime } from './slots/plugin-runtime.ts';
import { hostSettings } from './slots/host-settings.ts';
import { installerEgress } from './slots/installer-egress.ts';
import { hooksGrants } from './slots/hooks-grants.ts';
import { invocationJournal } from './slots/invocation-journal.ts';
import { mcp } from './slots/mcp.ts';
import { conversation } from './slots/conversation.ts';
import { subAgents } from './slots/sub-agents.ts';
import { workBoard } from './slots/work-board.ts';
import { alerts } from './slots/alerts.ts';
import { serviceClient } from './slots/service-client.ts';
import { release } from './slots/release.ts';
import { remoteA2a } from './slots/remote-a2a.ts';
import { remoteSurfaces } from './slots/remote-surfaces.ts';
import { workspaceRoots } from './slots/workspace-roots.ts';
import type { CompositionModule } from './module.ts';

// The order of the boot. A stage reads only what earlier ones built; revocations are known before a plugin loads.
export const modules: readonly CompositionModule[] = [
  modelCatalog,
  core,
  tracing,
  desktop,
  settings,
  hostSettings,
  memory,
  tools,
  auditNotifications,
  homeNotices,
  privacySwitch,
  sandbox,
  permissions,
  terminals,
  browser,
  revocations,
  routinesStore,
  pluginRuntime,
  installerEgress,
  hooksGrants,
  invocationJournal,
  mcp,
  conversation,
  subAgents,
  workBoard,
  alerts,
  serviceClient,
  release,
  remoteA2a,
  remoteSurfaces,
  workspaceRoots,
];

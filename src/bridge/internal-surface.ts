import { agentEventsSurface } from './agent-events-surface.ts';
import { appearanceApiSurface } from './appearance-surface.ts';
import { applicationSurface } from './application-surface.ts';
import { buildBrowserTabsApiSurface } from './browser-api-surface.ts';
import { buildBrowserWorkspaceApiSurface } from './browser-workspace-api-surface.ts';
import type { Channels } from './channels.ts';
import { contentSurface } from './content-surface.ts';
import { diagnosticsSurface } from './diagnostics-surface.ts';
import { buildDocumentEngineApiSurface } from './document-engine-surface.ts';
import { firstStepsSurface } from './first-steps-surface.ts';
import { mcpApiSurface } from './mcp-api-surface.ts';
import { memorySurface } from './memory-surface.ts';
import { modelAccessSurface } from './model-access-surface.ts';
import { notificationSurface } from './notification-surface.ts';
import { overlaySurface } from './overlay-surface.ts';
import { permissionSurface } from './permission-surface.ts';
import { pluginsSurface } from './plugins-surface.ts';
import { activeSurface, remoteWorkSurface } from './remote-work-surface.ts';
import { routinesSurface } from './routines-surface.ts';
import { sessionWorkSurface } from './session-work-surface.ts';
import { sideChatSurface } from './side-chat-surface.ts';
import { buildTerminalApiSurface } from './terminal-api-surface.ts';

/**
 * What the application's own pages may ask beyond the chat. One file for each surface, one line here: spread in when its
 * operations stand on the top level, under a key when they form a group. Built once for each page.
 */
export const buildInternalApiSurface = (channels: Channels) => ({
  ...activeSurface(channels),
  ...agentEventsSurface(channels),
  ...appearanceApiSurface(channels),
  ...applicationSurface(channels),
  browserTabs: buildBrowserTabsApiSurface(channels),
  browserWorkspace: buildBrowserWorkspaceApiSurface(channels),
  ...contentSurface(channels),
  ...diagnosticsSurface(channels),
  documentEngine: buildDocumentEngineApiSurface(channels),
  ...firstStepsSurface(channels),
  mcp: mcpApiSurface(channels),
  ...memorySurface(channels),
  ...modelAccessSurface(channels),
  ...notificationSurface(channels),
  ...overlaySurface(channels),
  ...permissionSurface(channels),
  ...pluginsSurface(channels),
  remoteA2a: remoteWorkSurface(channels),
  ...routinesSurface(channels),
  ...sessionWorkSurface(channels),
  sideChat: sideChatSurface(channels),
  terminal: buildTerminalApiSurface(channels),
});

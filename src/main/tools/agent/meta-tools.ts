import { t } from '../../../i18n/runtime.ts';
import { type AgentTool, agentTool } from '../agent-tool.ts';

/**
 * A conversation answers these two itself, as they change which tools it offers. Whoever runs them elsewhere is told so.
 */
export const createMetaTools = (): AgentTool[] => [
  agentTool({
    name: 'request_plugin',
    description: t('be_tools.requestPluginDescription'),
    category: 'read',
    required: ['pluginId'],
    properties: { pluginId: { type: 'string', description: t('be_tools.requestPluginIdDescription') } },
    execute: () => ({ output: t('be_tools.requestPluginLoopError'), isError: true }),
  }),
  agentTool({
    name: 'tool_search',
    description: t('be_tools.toolSearchDescription'),
    category: 'read',
    required: ['query'],
    properties: { query: { type: 'string', description: t('be_tools.toolSearchQueryDescription') } },
    execute: () => ({ output: t('be_tools.toolSearchLoopError'), isError: true }),
  }),
];

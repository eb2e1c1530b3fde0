/*
 * Puts network denials and network grants into words for the settings, and reduces a grant to the
 * fields that name it. The two text functions get the translator from their caller and choose a
 * message by the source's kind or the grant's scope. The selector splits by the same scopes, so a
 * change to the scopes touches both grant functions.
 */
import type { EgressGrantRow, EgressSource } from '../../../../contract/types/permissions.ts';
import type { Translate } from '../../../../i18n/runtime.ts';
import { dateText } from './date-text.ts';

export function egressDenialSourceText(source: EgressSource, t: Translate): string {
  switch (source.kind) {
    case 'shell': {
      // Whatever is not 'bash' is shown as PowerShell.
      const tool = source.toolName === 'bash' ? 'Bash' : 'PowerShell';
      const { toolUseId: id } = source;
      // Without a call id the shorter message is used, which has no place for one.
      return id === null
        ? t('permissionsTab.networkDenialSourceShell', { tool })
        : t('permissionsTab.networkDenialSourceShellCall', { tool, id });
    }
    case 'terminal':
      return t('permissionsTab.networkDenialSourceTerminal');
    case 'unattributed':
      return t('permissionsTab.networkDenialSourceUnattributed');
    // The role picks the message and with it the id that is shown: the plugin for a child or hook,
    // the instance for an MCP server, both for a worker. A role that matches none of them leaves
    // the switch and ends at the warning below.
    case 'worker': {
      const extension = source.pluginId ?? '';
      const instance = source.instanceId ?? '';
      if (source.role === 'plugin-child') return t('permissionsTab.networkDenialSourcePlugin', { extension });
      if (source.role === 'worker') {
        return t('permissionsTab.networkDenialSourceWorker', { extension, worker: instance });
      }
      if (source.role === 'hook') return t('permissionsTab.networkDenialSourceHook', { extension });
      if (source.role === 'mcp-server') return t('permissionsTab.networkDenialSourceMcp', { server: instance });
    }
  }
  // Written by a newer version, perhaps: the row still tells what was refused.
  console.warn('[egress-denials] unknown denial source', source);
  // A worker with an unknown role lands here too, and is then named by its kind, 'worker'.
  return t('permissionsTab.networkDenialSourceUnknown', { kind: source.kind });
}

/** For whom, and since when. */
export function egressGrantScopeText(grant: EgressGrantRow, t: Translate, locale: string): string {
  // These defaults stand in for undefined only, not for null.
  const { scope, origin = 'shell', sessionId = '', projectRoot = '' } = grant;
  const time = dateText(grant.grantedAt, locale);
  const from = t(`permissionsTab.networkGrantOrigin.${origin}`);
  if (scope === 'always') return t('permissionsTab.networkGrantScopeAlways', { origin: from, time });
  if (scope === 'session') return t('permissionsTab.networkGrantScopeSession', { sessionId, time });
  if (scope === 'tab') return t('permissionsTab.networkGrantScopeShell', { time });
  // What is left after the three checks above is treated as a project grant.
  return t('permissionsTab.networkGrantScopeProject', { origin: from, projectRoot, time });
}

/** Names exactly this grant: what belongs to another scope would be refused. */
export function egressGrantSelector(grant: EgressGrantRow): Partial<EgressGrantRow> {
  // Fields that do not fit the scope are dropped: a session grant that also carries a tabId gives
  // host, port, scope and sessionId. A missing value leaves its key out altogether, instead of a
  // key with undefined.
  const { host, port, network, scope, sessionId, tabId, origin, projectRoot } = grant;
  const destination = { host, port, ...(network && { network }) };
  if (scope === 'session') return { ...destination, scope, ...(sessionId !== undefined && { sessionId }) };
  if (scope === 'tab') return { ...destination, scope, ...(tabId !== undefined && { tabId }) };
  return { ...destination, scope, ...(origin && { origin }), ...(projectRoot !== undefined && { projectRoot }) };
}

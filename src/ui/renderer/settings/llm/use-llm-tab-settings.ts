/*
 * Gathers the data of the models page: settings, stored keys, model lists and subscriptions become
 * one facts object, from which the connections and the models of each are derived. The memos keep
 * these objects the same until an input changes, which matters because an effect depends on the
 * connections. That effect asks configured endpoints for their models, and the new lists flow back
 * into the facts.
 */
import { useCallback, useEffect, useMemo } from 'react';
import type { AppSettings } from '../../../../shared/app-settings.ts';
import { activeProviderPresetId, customProviderWire } from '../../../../shared/models/vendor-settings.ts';
import type { QorApi } from '../../qor-api.ts';
import { connectionKindOf } from '../blocks/connection-kind.ts';
import { buildConnections, type LlmConnection, modelsOf } from './connections.ts';
import { type ModelListRequest, useModelListSync } from './model-list-sync.ts';
import { useStoredKeys } from './stored-keys.ts';
import { useSubscriptionProviders } from './subscription-providers.ts';

export type LlmTabData = ReturnType<typeof useLlmTabSettings>;

/** Everything that the page of the models shows, as the settings, the stored keys and the endpoints have it now. */
export function useLlmTabSettings(api: QorApi, settings: AppSettings) {
  const { storedKeys, refreshKey } = useStoredKeys(api, settings);
  const { states: lists, sync } = useModelListSync(api, settings);
  const { providers, subscriptions } = useSubscriptionProviders(api);
  const facts = useMemo(
    () => ({ settings, lists, storedKeys, subscriptions }),
    [settings, lists, storedKeys, subscriptions],
  );
  const connections = useMemo(() => buildConnections(facts), [facts]);

  const syncConnection = useCallback(
    (connection: LlmConnection, force: boolean, given: Pick<ModelListRequest, 'baseUrl' | 'wire'> = {}) => {
      // A connection without an API vendor has no endpoint to ask, so the call resolves at once.
      // The wire is read from the settings for 'openai-compatible' alone. The values in given are
      // spread last and win, which lets a caller sync with an address that this render does not
      // know yet.
      const { apiVendorId, presetId, baseUrl } = connection;
      if (!apiVendorId) return Promise.resolve();
      const wire =
        apiVendorId === 'openai-compatible' ? customProviderWire(settings.llm.vendors[apiVendorId]?.wire) : undefined;
      return sync(apiVendorId, { force, baseUrl, wire, credentialScope: presetId, ...given });
    },
    [sync, settings],
  );

  const activePreset = activeProviderPresetId(settings.llm);
  // Runs again whenever the connections are rebuilt, and new model lists rebuild them too. It
  // therefore syncs without force; a forced sync here could set itself off again.
  useEffect(() => {
    for (const connection of connections) {
      // Only the endpoint of the preset in use may be asked with its key.
      const mayAsk = connection.presetId === undefined || connection.presetId === activePreset;
      if (connection.apiConfigured && mayAsk) void syncConnection(connection, false);
    }
  }, [connections, activePreset, syncConnection]);

  // A connection without a configured API gets an empty list rather than no entry, so a lookup by
  // the id of a known connection finds an array.
  const modelsByConnection = useMemo(
    () =>
      new Map(
        connections.map((connection) => [connection.id, connection.apiConfigured ? modelsOf(connection, facts) : []]),
      ),
    [connections, facts],
  );
  return { api, facts, connections, modelsByConnection, providers, subscriptions, syncConnection, refreshKey };
}

/** A server on this computer can be asked before anybody has set it up. */
export const mayAskUnasked = (connection: LlmConnection): boolean =>
  connection.apiVendorId !== undefined && connectionKindOf(connection.apiVendorId) === 'local';

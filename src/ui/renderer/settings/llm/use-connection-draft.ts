/*
 * Holds what the user types to connect a provider, and saves it. Connecting runs in a fixed order:
 * route, key, question whether the key is stored, then a forced sync of the model list. A step
 * that throws ends the chain, and its message lands in failure; the steps already done stay saved.
 */
import { useState } from 'react';
import { errorMessageOf } from '../../../../shared/error-message.ts';
import type { CustomProviderWire } from '../../../../shared/models/llm-settings.ts';
import { customProviderWire, defaultBlock } from '../../../../shared/models/vendor-settings.ts';
import { formatIpcError } from '../../format-ipc-error.ts';
import { patchSettings } from '../../hooks/patch-settings.ts';
import { useSettingsPage } from '../settings-page.ts';
import { keyNameOf, type LlmConnection } from './connections.ts';
import type { LlmTabData } from './use-llm-tab-settings.ts';

interface ConnectionDraft {
  key: string;
  address: string;
  wire: CustomProviderWire;
  vertexProject: string;
  vertexLocation: string;
}

/** What the user types to connect a provider, and what becomes of it. */
export function useConnectionDraft(tab: LlmTabData, connection: LlmConnection) {
  const { form } = useSettingsPage();
  const { api, facts, syncConnection, refreshKey } = tab;
  // The hook may only be used with a connection that has an API vendor, since everything below is
  // stored under that id.
  const vendor = connection.apiVendorId!;
  const block = facts.settings.llm.vendors[vendor];
  // The initializer runs once per mount, so later settings do not overwrite what is being typed.
  // The key starts empty, as only its presence is known here.
  const [draft, setDraft] = useState<ConnectionDraft>(() => ({
    key: '',
    address: connection.baseUrl ?? '',
    wire: customProviderWire(block?.wire),
    vertexProject: block?.vertexProject ?? '',
    vertexLocation: block?.vertexLocation ?? '',
  }));
  const [busy, setBusy] = useState(false);
  const [failure, setFailure] = useState<string>();
  const change = (fields: Partial<ConnectionDraft>) => setDraft((before) => ({ ...before, ...fields }));

  // Wraps each action: the old failure goes at the start, and busy is cleared whether the action
  // succeeds or throws.
  const work = async (action: () => Promise<void>) => {
    setBusy(true);
    setFailure(undefined);
    try {
      await action();
    } catch (error) {
      setFailure(errorMessageOf(error));
    } finally {
      setBusy(false);
    }
  };

  const saveRoute = async () => {
    const route = {
      baseUrl: draft.address.trim(),
      ...(vendor === 'vertex-ai' && {
        vertexProject: draft.vertexProject.trim(),
        vertexLocation: draft.vertexLocation.trim(),
      }),
    };
    // For another vendor this is false, and spreading false adds no field.
    const wire = vendor === 'openai-compatible' && { wire: draft.wire };
    await patchSettings(api, { llm: { vendors: { [vendor]: { ...route, ...wire } } } });
    // The form gets the route only after the patch went through, and only if it is showing this
    // same vendor.
    if (form.getSnapshot().fields.provider === vendor) form.adoptRoute(route);
  };
  // The address goes first: a key belongs to the address that is saved.
  const connect = () =>
    work(async () => {
      if (!connection.presetId) await saveRoute();
      // A blank key field is not sent, so the address can be changed without touching the stored
      // key.
      if (draft.key.trim() !== '') {
        const answer = await api.setApiKey(keyNameOf(connection), draft.key.trim());
        if (!answer.ok) throw new Error(formatIpcError(answer.error, answer.message));
        await refreshKey(keyNameOf(connection));
      }
      // A preset keeps its own address. Otherwise the typed one counts, and an address of spaces
      // trims to '' and gives way to the default of the vendor.
      const baseUrl = connection.presetId ? connection.baseUrl : draft.address.trim() || defaultBlock(vendor).baseUrl;
      change({ key: '', address: baseUrl ?? '' });
      // The connection of this render still carries the old address, so the new one and the wire
      // are passed along explicitly.
      await syncConnection(connection, true, { baseUrl, ...(vendor === 'openai-compatible' && { wire: draft.wire }) });
    });
  const removeKey = () =>
    work(async () => {
      const answer = await api.deleteApiKey(keyNameOf(connection));
      if (!answer.ok) throw new Error(formatIpcError(answer.error, answer.message));
      await refreshKey(keyNameOf(connection));
    });
  return { draft, change, busy, failure, connect, removeKey };
}

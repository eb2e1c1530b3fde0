/*
 * Builds the nested groups of the page's API: menus, plugin settings, environment flags,
 * attachments, previews, the document engine and workspace folders. One builder calls a small
 * factory for each group and hands it the same channels, of which a group takes only the part it
 * needs. The env flags are worked out once, when the object is built, and those compared here are
 * true for exactly '1', so 'true' counts as off. The factories are constants that stand below the
 * builder, so it can be called only after the module has finished loading.
 */
import { CHANNELS } from '../contract/app-contract.ts';
import type { BridgeSetup } from '../contract/bridge-setup.ts';
import type { PayloadOf } from '../contract/channel-map.ts';
import { type DocumentOpenAck, type DocumentOpenRequest, parseDocumentOpenRequest } from '../contract/types/preview.ts';
import type { DynamicMenuRequest, NativeContextMenuRequest } from '../contract/types/ui.ts';
import { isE2eTestRuntime } from '../shared/development-env-policy.ts';
import { UI } from '../shared/ipc-channels.ts';
import type { Channels } from './channels.ts';
import { buildDocumentEngineApiSurface } from './document-engine-surface.ts';
import { ipcUserKeyboardIntent } from './user-intent.ts';

const { attach, plugins, preview, workspace } = CHANNELS;

/** The groups that pages reach by name under `qor`. */
export const buildQorNamespaceExtras = (channels: Channels, { environment }: Pick<BridgeSetup, 'environment'>) => ({
  ui: menus(channels),
  pluginConfig: pluginConfig(channels),
  env: {
    isDev: environment.QOR_DEV === '1',
    isE2E: isE2eTestRuntime(environment),
    enableDevConsole: environment.QOR_DEV_CONSOLE === '1',
    debugStream: environment.VITE_DEBUG_STREAM === '1' || environment.QOR_DEBUG_STREAM === '1',
  },
  attach: attachments(channels),
  preview: previews(channels),
  documentEngine: buildDocumentEngineApiSurface(channels),
  workspace: workspaceRoots(channels),
});

/** Every choice reaches every handler: the caller knows its own by the request's id. */
const menus = ({ invoke, subscribe }: Channels) => ({
  // The request goes out here, and the choice is also announced as an event to the handlers below.
  // Subscribe before showing a menu, so that a quick choice finds its listener.
  showNativeContextMenu: (request: NativeContextMenuRequest) => invoke(UI.nativeContextMenu, request),
  onNativeContextMenuAction: (handler: (action: PayloadOf<typeof UI.nativeContextAction>) => void) =>
    subscribe(UI.nativeContextAction, handler),
  showDynamicMenu: (request: DynamicMenuRequest) => invoke(UI.dynamicMenu, request),
  // Native and dynamic menus report on separate channels, so a handler for one does not hear the
  // choices of the other.
  onDynamicMenuAction: (handler: (action: PayloadOf<typeof UI.dynamicMenuAction>) => void) =>
    subscribe(UI.dynamicMenuAction, handler),
});

const pluginConfig = ({ invoke }: Channels) => ({
  get: (pluginId: string) => invoke(plugins.configGet, pluginId),
  // The config is typed unknown and passed on without a check, so its shape is not tested on this
  // side.
  set: (pluginId: string, config: unknown) => invoke(plugins.configSet, pluginId, config),
  getSchema: (pluginId: string) => invoke(plugins.configSchemaGet, pluginId),
  // Secrets have a channel apart from the config. This group can set one and list the key names,
  // but has no call that asks for a value.
  setSecret: (pluginId: string, key: string, value: string) => invoke(plugins.configSecretSet, pluginId, key, value),
  listSecretKeys: (pluginId: string) => invoke(plugins.configSecretListKeys, pluginId),
});

const attachments = ({ invoke }: Channels) => ({
  openFile: () => invoke(attach.openFile),
  readImage: (path: string) => invoke(attach.readImage, path),
  // The image data travels inside an object, while the calls around it send a bare path or token.
  // Keep that shape: the channel's arguments are typed by the contract.
  saveClipboardImage: (base64: string) => invoke(attach.saveClipboardImage, { base64 }),
  discardClipboardImage: (path: string) => invoke(attach.discardClipboardImage, path),
  openExternal: (path: string) => invoke(attach.openExternal, path),
  redeemDrop: (token: string) => invoke(attach.redeemDrop, token),
});

const previews = ({ invoke, subscribe }: Channels) => ({
  /** A request that is not whole is nobody's: without an answer in time the agent hears that nothing was opened. */
  onDocumentOpen: (handler: (request: DocumentOpenRequest) => void) =>
    subscribe(preview.documentOpenRequest, (payload) => {
      // The handler receives the parsed request and not the raw payload. When parsing yields
      // nothing the handler stays silent, and so no acknowledgement comes from it.
      const request = parseDocumentOpenRequest(payload);
      if (request) handler(request);
    }),
  acknowledgeDocumentOpen: (ack: DocumentOpenAck) => invoke(preview.documentOpenAck, ack),
  // The window is sent only when it is given, so a plain read has exactly one argument.
  readFile: (path: string, window?: unknown) =>
    window === undefined ? invoke(preview.readFile, path) : invoke(preview.readFile, path, window),
  // The session follows the same rule, but the sheet index is always sent: a path with sheet 0
  // gives two arguments, and a session makes it three.
  readDocument: (path: string, sheetIndex: number, sessionId?: string) =>
    sessionId === undefined
      ? invoke(preview.readDocument, path, sheetIndex)
      : invoke(preview.readDocument, path, sheetIndex, sessionId),
  // Unlike the document requests above, observation events reach the handler as they come, without
  // parsing. The payloads and requests of this part are typed unknown, so whoever uses them must
  // check their shape.
  onAgentObservation: (handler: (events: unknown[]) => void) => subscribe(preview.observationEvents, handler),
  acknowledgeObservation: (request: unknown) => invoke(preview.observationAck, request),
  onObservationPreview: (handler: (message: unknown) => void) => subscribe(preview.observationPreviewFrames, handler),
  requestObservationPreview: (request: unknown) => invoke(preview.observationPreview, request),
});

const workspaceRoots = ({ invoke }: Channels) => ({
  listRoots: () => invoke(workspace.listRoots),
  // Options that are left out still go along as an undefined argument.
  pickRoot: (options?: { ackToken?: string }) => invoke(workspace.pickRoot, options),
  listDir: (path: string) => invoke(workspace.listDir, path),
  removeRoot: (path: string) => invoke(workspace.removeRoot, path),
  // Takes the same path as removeRoot but uses a channel of its own, so asking for the preview
  // does not send the removal.
  previewRemoveRoot: (path: string) => invoke(workspace.previewRemoveRoot, path),
  reveal: (path: string) => invoke(workspace.reveal, path),
  dropPrepare: (path: string) => invoke(workspace.dropPrepare, path),
  searchFiles: (query: string) => invoke(workspace.searchFiles, query),
  /** Called in the click or key handler itself: the proof is read now. */
  openPath: (projectRoot: string, path: string) =>
    invoke(workspace.openPath, { projectRoot, path, intent: ipcUserKeyboardIntent() }),
});

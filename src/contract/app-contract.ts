import { PERMISSIONS, WORK_BOARD } from '../shared/ipc-channels.ts';
import { CHANNELS } from './channels.ts';

export { CHANNELS };

export const CONTRACT_VERSION = '2.1.0';

/** The chat group that the bridge's default chat surface is bound to. */
export const MAIN_CHAT_GROUP_ID = 'main';
export const MAX_CHAT_GROUPS = 4;
export const MAX_PANES = 4;

/** What a surface outside the application's own windows may call. Everything else is internal. */
export const PUBLIC_CHANNELS: readonly string[] = Object.freeze([
  CHANNELS.chat.send,
  CHANNELS.chat.sessions,
  CHANNELS.chat.getHistory,
  CHANNELS.chat.sessionHistory,
  CHANNELS.plugins.cards,
  PERMISSIONS.getMode,
  CHANNELS.usage.summary,
  CHANNELS.usage.range,
]);

export const isPublicChannel = (channel: string): boolean => PUBLIC_CHANNELS.includes(channel);

/** "required" channels demand a proof of the user's gesture; a channel that is absent here belongs to our windows alone. */
export const CHANNEL_GESTURE = {
  [CHANNELS.chat.send]: 'none',
  [CHANNELS.chat.sessions]: 'none',
  [CHANNELS.chat.getHistory]: 'none',
  [CHANNELS.chat.sessionHistory]: 'none',
  [CHANNELS.plugins.cards]: 'none',
  [PERMISSIONS.getMode]: 'none',
  [CHANNELS.usage.summary]: 'none',
  [CHANNELS.usage.range]: 'none',
  [CHANNELS.tailnetSharing.createInvitation]: 'required',
  [CHANNELS.tailnetSharing.activatePairing]: 'required',
  [CHANNELS.tailnetSharing.createCurrentConversationShare]: 'required',
  [CHANNELS.tailnetSharing.revokeShare]: 'required',
  [CHANNELS.tailnetSharing.revokePairing]: 'required',
  [CHANNELS.tailnetObserver.apply]: 'required',
  [CHANNELS.tailnetObserver.configureServe]: 'required',
  [CHANNELS.tailnetObserver.setOwnDeviceAdmission]: 'required',
  [CHANNELS.telegramConnection.connect]: 'required',
  [CHANNELS.telegramConnection.setOwnerUserId]: 'required',
  [CHANNELS.telegramConnection.disconnect]: 'required',
  [CHANNELS.telegramConnection.pause]: 'required',
  [CHANNELS.telegramConnection.resume]: 'required',
  [CHANNELS.telegramConnection.createPairingCode]: 'required',
  [CHANNELS.telegramConnection.revokePairing]: 'required',
  [CHANNELS.telegramConnection.approveCurrentConversation]: 'required',
  [CHANNELS.telegramConnection.revokeApproval]: 'required',
  [CHANNELS.app.relaunch]: 'required',
  [PERMISSIONS.setMode]: 'required',
  [PERMISSIONS.removeScopedRule]: 'required',
  [PERMISSIONS.addRule]: 'required',
  [PERMISSIONS.removeRule]: 'required',
  [PERMISSIONS.policySet]: 'required',
  [PERMISSIONS.dirDispatch]: 'required',
  [PERMISSIONS.reviewerDispatch]: 'required',
  [PERMISSIONS.judgeSet]: 'required',
  [PERMISSIONS.recentlyDeniedRerun]: 'required',
  [PERMISSIONS.sandboxWindowsInstall]: 'required',
  [PERMISSIONS.approveExtensionsWithoutIsolation]: 'required',
  [PERMISSIONS.homeTrustApprove]: 'required',
  [PERMISSIONS.homeTrustRemove]: 'required',
  [PERMISSIONS.approvalSentenceSelect]: 'required',
  [PERMISSIONS.userApprovalRecord]: 'required',
  [PERMISSIONS.userApprovalRevoke]: 'required',
  [WORK_BOARD.steerRun]: 'required',
  [WORK_BOARD.cancelRun]: 'required',
  [WORK_BOARD.decidePlan]: 'required',
} as const;

const gestures: ReadonlyMap<string, 'none' | 'required'> = new Map(Object.entries(CHANNEL_GESTURE));
export const requiresGesture = (channel: string): boolean => gestures.get(channel) === 'required';

/** Gesture channels that an outside surface may ask for, each time only after the local user approved that one request. */
export const EXTERNAL_MUTATION_CHANNELS: readonly string[] = Object.freeze([PERMISSIONS.setMode]);
export const EXTERNAL_MUTATION_DENIED = 'external-mutation-denied';

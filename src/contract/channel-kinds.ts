import {
  PERMISSIONS,
  WORK_BOARD,
  ROUTINES,
  ALERTS,
  WORK_APPROVALS,
  OVERLAY_V1,
  SETTINGS,
  MARKETPLACE,
  UI,
} from '../shared/ipc-channels.ts';
import { CHANNELS } from './channels.ts';

// A channel is a request unless it stands in one of these lists. Both ends take their types from them, so that nobody
// waits for the answer of an event.

/** The main process sends, nothing answers. */
export const EVENT_CHANNELS = [
  CHANNELS.chat.stream,
  CHANNELS.chat.fallback,
  CHANNELS.memory.saveResult,
  CHANNELS.askUserQuestion.request,
  CHANNELS.askUserQuestion.timeout,
  CHANNELS.plugins.installResult,
  CHANNELS.plugins.uninstallResult,
  CHANNELS.plugins.enabledChanged,
  CHANNELS.plugins.runtimeUpdated,
  CHANNELS.bootstrap.status,
  CHANNELS.tailnetSharing.changed,
  CHANNELS.telegramConnection.changed,
  CHANNELS.marketplace.updatesAvailable,
  CHANNELS.gitMarketplace.syncProgress,
  CHANNELS.gitMarketplace.catalogChanged,
  CHANNELS.gitMarketplace.installProgress,
  CHANNELS.gitMarketplace.deepLink,
  CHANNELS.gitMarketplace.bootInstallsApplied,
  CHANNELS.gitMarketplace.updateStatusChanged,
  CHANNELS.mcp.serverDisconnected,
  CHANNELS.dock.activity,
  CHANNELS.dock.mount,
  CHANNELS.dock.resize,
  CHANNELS.dock.retitle,
  CHANNELS.dock.unmount,
  CHANNELS.dock.theme,
  CHANNELS.settings.subscriptionRuntimeStatusUpdated,
  CHANNELS.prompts.updated,
  CHANNELS.update.state,
  CHANNELS.approval.request,
  CHANNELS.approval.settled,
  CHANNELS.view.activate,
  CHANNELS.sessionTasks.changed,
  CHANNELS.sessionGoal.changed,
  CHANNELS.agentSpawn.event,
  CHANNELS.skillLoad.event,
  CHANNELS.window.maximizedChanged,
  CHANNELS.window.fullscreenChanged,
  CHANNELS.preview.observationEvents,
  CHANNELS.preview.observationPreviewFrames,
  CHANNELS.preview.documentOpenRequest,
  CHANNELS.terminal.data,
  CHANNELS.terminal.exit,
  CHANNELS.terminal.controlChanged,
  CHANNELS.browser.nativeInputState,
  CHANNELS.browser.nativeSurfaceChanged,
  CHANNELS.browser.sessionBindingsChanged,
  CHANNELS.browser.tabOp,
  CHANNELS.browser.control,
  CHANNELS.browserWorkspace.changed,
  CHANNELS.sidechat.stream,
  CHANNELS.sidechat.fallback,
  PERMISSIONS.modeChanged,
  PERMISSIONS.recentlyDeniedChanged,
  PERMISSIONS.manifestViolation,
  PERMISSIONS.sandboxCapabilityChanged,
  PERMISSIONS.userApprovalHit,
  PERMISSIONS.reviewSuggestion,
  PERMISSIONS.configChanged,
  WORK_BOARD.itemChanged,
  WORK_BOARD.runProgress,
  WORK_BOARD.runStarted,
  WORK_BOARD.runFinished,
  WORK_BOARD.runFailed,
  ROUTINES.fired,
  ROUTINES.runningStarted,
  ROUTINES.runningFinished,
  ROUTINES.failed,
  ALERTS.kindsChanged,
  WORK_APPROVALS.changed,
  OVERLAY_V1.show,
  OVERLAY_V1.dismiss,
  SETTINGS.updated,
  MARKETPLACE.announcements,
  UI.nativeContextAction,
  UI.dynamicMenuAction,
] as const;

/** The same name carries a request of a window and an event of the main process. */
export const TWO_WAY_CHANNELS = [
  CHANNELS.notification.clicked,
  CHANNELS.notification.toast,
  CHANNELS.tour.start,
] as const;

/** A window sends, nothing answers. */
export const ONE_WAY_CHANNELS = [
  CHANNELS.dock.requestClose,
  CHANNELS.dock.slotGone,
  CHANNELS.browser.nativeInput,
] as const;

/** The window waits for the answer before it first renders. */
export const SYNCHRONOUS_CHANNELS = [CHANNELS.settings.initialAppearance] as const;

/** Named in the tables, but no window asks for it and nothing answers. */
export const UNUSED_CHANNELS = [CHANNELS.chat.hasProvider, CHANNELS.browser.completeFocus] as const;

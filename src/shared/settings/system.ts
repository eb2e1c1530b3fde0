/*
 * Turns the stored system section, whatever its shape, into complete settings. normalizeSystem
 * starts from a copy of the defaults, lets keepValid take over the members that a simple check can
 * judge, and then handles one by one those that must be converted, limited or read from an older
 * key. Helpers answer undefined for a value they cannot use, which leaves the default in place or
 * an optional member absent. Some refusals are also reported through the warn function that the
 * caller passes in.
 */
import { hostPlatform } from '../host-process.ts';
import { isRecord } from '../is-record.ts';
import { type MainLayout, parseMainLayout } from '../main-layout.ts';
import { normalizeShutdownCleanupTimeoutMs, TOOL_TIMEOUT_POLICY } from '../tool-timeout-policy.ts';
import { isViewKey } from '../view-key.ts';
import { normalizeCorpCaCommonName } from './corp-ca-common-name.ts';
import { isFlag, keepValid, oneOf, type Warn } from './keep-valid.ts';
import {
  FILE_TREE_WIDTH,
  fileTreeWidthFromPercent,
  normalizeSize,
  SIDE_PANEL_SPLIT_KEYS,
  SIDE_PANEL_SPLIT_PERCENT,
  SIDE_PANEL_WIDTH,
  SIDEBAR_WIDTH,
} from './panel-sizes.ts';
import {
  type LastView,
  normalizeExpandedProjectRoots,
  normalizeLastViewByProject,
  normalizeProjectLabels,
  normalizeProjectRootList,
  normalizeProjectSelection,
  normalizeRecentProjectRoots,
  type ProjectSelection,
} from './projects.ts';
import { DEFAULT_SETTINGS_TAB, normalizeSettingsTab, type SettingsTab } from './settings-tabs.ts';

// How the application behaves, and what its main window looked like when it was last open.

export const ACCESSIBILITY_SIGNAL_MODES = ['off', 'unfocused', 'on'] as const;
export type AccessibilitySignalMode = (typeof ACCESSIBILITY_SIGNAL_MODES)[number];
/**
 * Built from the same list as the type, so a mode added there is accepted here as well.
 */
export const isAccessibilitySignalMode = oneOf(ACCESSIBILITY_SIGNAL_MODES);

export const CLOSE_BEHAVIORS = ['hide-to-tray', 'quit'] as const;
export type CloseBehavior = (typeof CLOSE_BEHAVIORS)[number];
export const isCloseBehavior = oneOf(CLOSE_BEHAVIORS);

const SIDEBAR_STATES = ['open', 'collapsed'] as const;
export type SidebarState = (typeof SIDEBAR_STATES)[number];

/**
 * The check for a string comes first because isViewKey is meant for text, while stored values can
 * be anything.
 */
export const isActiveViewKey = (value: unknown): value is string => typeof value === 'string' && isViewKey(value);

/**
 * The optional members have no default: they are absent when nothing usable was stored. All others
 * are present in whatever normalizeSystem returns.
 */
export interface SystemSettings {
  signalTurnFinished: AccessibilitySignalMode;
  signalApprovalNeeded: AccessibilitySignalMode;
  signalTurnFailed: AccessibilitySignalMode;
  closeBehavior: CloseBehavior;
  localApiServer: boolean;
  /** Read before a window can exist: a change holds from the next launch on. */
  hardwareAcceleration: boolean;
  corpCaEnabled: boolean;
  corpCaCommonName: string;
  corpCaDebugLog: boolean;
  shutdownCleanupTimeoutMs: number;
  sidePanelWidth: number;
  sidebarWidth: number;
  sidePanelFileTreeWidth: number;
  sidePanelSplitPreviewPercent: number;
  sidePanelSplitSubagentPercent: number;
  sidebarState?: SidebarState;
  activeView: string;
  settingsTab: SettingsTab;
  projectSelection?: ProjectSelection;
  recentProjectRoots?: string[];
  expandedProjectRoots?: string[];
  lastViewByProject?: Record<string, LastView>;
  pinnedProjectRoots: string[];
  archivedProjectRoots: string[];
  /** By project root key. */
  projectLabels: Record<string, string>;
  mainLayout?: MainLayout;
  launchAtStartup: boolean;
  launchMinimized: boolean;
}

/**
 * Object.freeze reaches only the outer object; the lists and the label record inside could still
 * be changed, which is why normalizeSystem works on a deep copy. The default for
 * hardwareAcceleration is settled once, when this module loads: true on macOS, false elsewhere.
 */
export const DEFAULT_SYSTEM: Readonly<SystemSettings> = Object.freeze({
  signalTurnFinished: 'unfocused',
  signalApprovalNeeded: 'unfocused',
  signalTurnFailed: 'off',
  closeBehavior: 'hide-to-tray',
  localApiServer: false,
  hardwareAcceleration: hostPlatform() === 'darwin',
  corpCaEnabled: true,
  corpCaCommonName: 'Corporate Root CA',
  corpCaDebugLog: false,
  shutdownCleanupTimeoutMs: TOOL_TIMEOUT_POLICY.shutdownCleanupMs,
  sidePanelWidth: SIDE_PANEL_WIDTH.initial,
  sidebarWidth: SIDEBAR_WIDTH.initial,
  sidePanelFileTreeWidth: FILE_TREE_WIDTH.initial,
  sidePanelSplitPreviewPercent: SIDE_PANEL_SPLIT_PERCENT.initial,
  sidePanelSplitSubagentPercent: SIDE_PANEL_SPLIT_PERCENT.initial,
  activeView: 'home',
  settingsTab: DEFAULT_SETTINGS_TAB,
  pinnedProjectRoots: [],
  archivedProjectRoots: [],
  projectLabels: {},
  launchAtStartup: false,
  launchMinimized: false,
});

/**
 * An absent layout and one that parseMainLayout rejects both give undefined, so the caller cannot
 * tell them apart. A stored { version: 1 } without the rest is such a rejected layout.
 */
export function normalizeMainLayout(value: unknown): MainLayout | undefined {
  const parsed = value === undefined ? undefined : parseMainLayout(value);
  return parsed?.ok ? parsed.layout : undefined;
}

export function normalizeSystem(value: unknown, warn: Warn): SystemSettings {
  // Anything but a record is read as an empty section, which yields the plain defaults.
  const stored = isRecord(value) ? value : {};
  // The clone gives every result lists of its own. Without it, a change to one result's
  // pinnedProjectRoots would show up in the shared defaults.
  const system = keepValid<SystemSettings>(structuredClone(DEFAULT_SYSTEM), stored, {
    signalTurnFinished: isAccessibilitySignalMode,
    signalApprovalNeeded: isAccessibilitySignalMode,
    signalTurnFailed: isAccessibilitySignalMode,
    closeBehavior: isCloseBehavior,
    localApiServer: isFlag,
    hardwareAcceleration: isFlag,
    corpCaEnabled: isFlag,
    corpCaDebugLog: isFlag,
    launchAtStartup: isFlag,
    launchMinimized: isFlag,
    sidebarState: oneOf(SIDEBAR_STATES),
    activeView: isActiveViewKey,
  });
  // The sound at the end of a turn was once a switch of its own.
  if (stored.signalTurnFinished === undefined && stored.turnCompletionSoundEnabled === false) {
    // Only an explicit false counts, and only when the newer key is absent. A newer value that is
    // present but invalid therefore leads to 'unfocused', not back to the old switch.
    system.signalTurnFinished = 'off';
  }

  // Skipping undefined protects the default, and it keeps optional members truly absent instead of
  // present with the value undefined. The type parameter ties each value to the type of its key.
  const set = <K extends keyof SystemSettings>(key: K, normalized: SystemSettings[K] | undefined) => {
    if (normalized !== undefined) system[key] = normalized;
  };
  set('corpCaCommonName', storedCommonName(stored.corpCaCommonName, warn));
  set('shutdownCleanupTimeoutMs', normalizeShutdownCleanupTimeoutMs(stored.shutdownCleanupTimeoutMs));
  set('sidePanelWidth', normalizeSize(SIDE_PANEL_WIDTH, stored.sidePanelWidth));
  set('sidebarWidth', normalizeSize(SIDEBAR_WIDTH, stored.sidebarWidth));
  // The width in pixels wins. The older percentage is consulted only if no usable width is stored:
  // 60 percent alone becomes 264.
  set(
    'sidePanelFileTreeWidth',
    normalizeSize(FILE_TREE_WIDTH, stored.sidePanelFileTreeWidth) ??
      fileTreeWidthFromPercent(stored.sidePanelSplitFilePercent),
  );
  for (const key of SIDE_PANEL_SPLIT_KEYS) set(key, normalizeSize(SIDE_PANEL_SPLIT_PERCENT, stored[key]));
  set('projectSelection', normalizeProjectSelection(stored.projectSelection));
  set('recentProjectRoots', normalizeRecentProjectRoots(stored.recentProjectRoots));
  set('lastViewByProject', normalizeLastViewByProject(stored.lastViewByProject, warn));
  set('expandedProjectRoots', normalizeExpandedProjectRoots(stored.expandedProjectRoots));
  set('mainLayout', normalizeMainLayout(stored.mainLayout));
  // An unknown tab does not give undefined here but the default, so 'gone' becomes 'llm'.
  if (stored.settingsTab !== undefined) set('settingsTab', normalizeSettingsTab(stored.settingsTab));
  if (stored.projectLabels !== undefined) set('projectLabels', normalizeProjectLabels(stored.projectLabels));
  // The archived roots come first, which also fixes the order of the warnings.
  for (const key of ['archivedProjectRoots', 'pinnedProjectRoots'] as const) {
    const roots = stored[key];
    if (Array.isArray(roots)) system[key] = normalizeProjectRootList(roots);
    else if (roots !== undefined) {
      // At this point system[key] still holds the default, so the message shows '[]' as what is
      // used. Both values are passed as arguments, so a "%s" inside stored text is not expanded.
      warn(`system.${key} invalid (received %s), using default %s`, JSON.stringify(roots), JSON.stringify(system[key]));
    }
  }
  return system;
}

/**
 * Returns undefined for every unusable name, so that set keeps the default. Absent and empty names
 * count as "not chosen" and cause no warning; 'a\tb' does.
 */
function storedCommonName(stored: unknown, warn: Warn): string | undefined {
  const name = normalizeCorpCaCommonName(stored);
  if (name === null && stored !== undefined && stored !== '') {
    warn('system.corpCaCommonName invalid (not a usable certificate name), using default');
  }
  return name ?? undefined;
}

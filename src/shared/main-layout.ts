/*
 * Turns a value of unknown shape into a newly built MainLayout, or into the reason why it was
 * refused. parseMainLayout is the outer edge: the parsers below it call refuse, which throws, and
 * the throw becomes a result there. The tree is read first because it collects the pane ids that
 * the other parts may name; surfaces and side tabs then claim their tab ids, and openSurfaces is
 * checked last against both. Results are built field by field, so unknown fields are left behind,
 * except in a binding, where they cause a refusal.
 */
import { isRecord } from './is-record.ts';
import { isNonNegativeSafeInteger, isPositiveSafeInteger } from './safe-integer.ts';

// How the main window was arranged when it was last open. The window writes it and the main process gives tabs and
// folders back to it, so both read it through this parser, which refuses a layout whole rather than restore half of one.

export interface BrowserSessionActor {
  sessionId: string;
  directParentSessionId?: string;
}

/**
 * An owner is accepted on browser tabs alone, while paneSessionId may stand on a surface of
 * whatever kind.
 */
export interface TabBinding {
  owner?: BrowserSessionActor;
  paneSessionId?: string;
}

interface SurfaceBase {
  tabId: string;
  ordinal: number;
  binding?: TabBinding;
}
export interface TerminalSurface extends SurfaceBase {
  kind: 'terminal';
  cwd: string | null;
  url: null;
}
export interface BrowserSurface extends SurfaceBase {
  kind: 'browser';
  cwd: null;
  url: string | null;
}
export interface PluginSurface extends SurfaceBase {
  kind: 'plugin';
  pluginId: string;
  viewId: string;
  title: string;
}
export interface FolderSurface extends SurfaceBase {
  kind: 'folder';
  path: string;
  selection: string | null;
}
export type SideTabRecord = TerminalSurface | BrowserSurface;
export type SurfaceRecord = SideTabRecord | PluginSurface | FolderSurface;
export type SurfaceKind = SurfaceRecord['kind'];
/**
 * The projectRoot is required here and refused on a side tab. usedAt is a non-negative integer in
 * milliseconds, and is left out when the stored one is unusable.
 */
export type MainSurfaceRecord = SurfaceRecord & { projectRoot: string; usedAt?: number };

/**
 * A split has at least two children and one positive size per child, in the same order. The sizes
 * are shares that sum to 1 within 0.001.
 */
export type PaneTree =
  | { kind: 'leaf'; chatGroupId: string }
  | { kind: 'split'; axis: 'row' | 'column'; children: PaneTree[]; sizes: number[] };

/**
 * Pane ids in focusedId, in the lists and in the keys of the records all occur in tree. A tab id
 * occurs once across surfaces and sideTabs together; openSurfaces may repeat one from surfaces,
 * but not one from sideTabs.
 */
export interface MainLayout {
  version: 2;
  tree: PaneTree;
  focusedId: string;
  surfaces: Record<string, MainSurfaceRecord>;
  panelOpenIds: string[];
  thumbnailOpenIds: string[];
  sideTabs: Record<string, SideTabRecord[]>;
  openSurfaces: MainSurfaceRecord[];
}

export interface MainLayoutLimits {
  maxPanes: number;
  primaryPaneId: string;
}

export type ParsedMainLayout = { ok: true; layout: MainLayout } | { ok: false; reason: string };

const MAX_TITLE_LENGTH = 200;
/**
 * Typed as unknown so that includes accepts an unchecked value. The satisfies clause rejects a
 * misspelt kind but does not notice one that is left out, so a new kind must be added here by
 * hand.
 */
const SURFACE_KINDS: readonly unknown[] = ['terminal', 'browser', 'plugin', 'folder'] satisfies SurfaceKind[];

/**
 * A class of its own lets parseMainLayout tell a refused layout from a programming error, which it
 * throws on.
 */
class Refused extends Error {}

/**
 * The never return type lets the compiler narrow the checked value after a guard that calls this,
 * and lets the call stand as an expression.
 */
function refuse(reason: string): never {
  throw new Refused(reason);
}

/**
 * Splits "terminal:0123abcd-1" into kind terminal, scope 0123abcd and n 1. The scope is eight
 * lowercase hex digits, and n has no leading zero, so 0 and 01 do not match.
 */
export function parseTabId(text: string): { kind: string; scope: string; n: number } | undefined {
  const [, kind, scope, n] = /^([a-z][a-z-]*):([0-9a-f]{8})-([1-9]\d*)$/.exec(text) ?? [];
  return kind && scope ? { kind, scope, n: Number(n) } : undefined;
}

export const isTerminalTabId = (tabId: string): boolean => parseTabId(tabId)?.kind === 'terminal';

/** The main process keeps who these tabs belong to. */
export const isSavedTerminalOrPage = (surface: { kind: string }): boolean =>
  surface.kind === 'terminal' || surface.kind === 'browser';

/**
 * Takes both path styles whatever the platform: "/work", "C:\work" and "c:/work" pass, while
 * "C:work" and "work" do not.
 */
export const isAbsoluteHostPath = (path: string): boolean => /^(?:\/|[a-z]:[\\/])/i.test(path);

const isPaneId = (id: unknown): id is string => typeof id === 'string' && /^(?:main|group-[1-9]\d*)$/.test(id);
const isPath = (value: unknown): value is string => typeof value === 'string' && isAbsoluteHostPath(value);
const isFilledText = (value: unknown): value is string => typeof value === 'string' && value !== '';
const isColonFreeName = (value: unknown): value is string => isFilledText(value) && !value.includes(':');
/**
 * JSON.stringify gives undefined for undefined, hence the fallback. Strings come out quoted, so
 * "2" and 2 can be told apart in a reason.
 */
const shown = (value: unknown): string => JSON.stringify(value) ?? 'undefined';

export function parseMainLayout(value: unknown, limits?: MainLayoutLimits): ParsedMainLayout {
  try {
    return { ok: true, layout: parseLayout(value, limits) };
  } catch (error) {
    if (error instanceof Refused) return { ok: false, reason: error.message };
    throw error;
  }
}

function parseLayout(value: unknown, limits: MainLayoutLimits | undefined): MainLayout {
  if (!isRecord(value)) refuse('the layout is not an object');
  if (value.version !== 2) refuse(`version ${shown(value.version)} is not 2`);
  const panes = new Set<string>();
  // Fills panes as a side effect, so it must run before paneOf is first called; with an empty set
  // every pane name would be refused.
  const tree = parseTree(value.tree, 'tree', panes);
  if (limits && panes.size > limits.maxPanes) {
    refuse(`the tree has ${panes.size} panes, more than ${limits.maxPanes}`);
  }
  if (limits && !panes.has(limits.primaryPaneId)) refuse(`the tree has no ${limits.primaryPaneId} pane`);

  const paneOf = (list: string, id: string): string =>
    panes.has(id) ? id : refuse(`${list} names pane ${shown(id)}, which is not in the tree`);
  const paneList = (list: string, ids: unknown): string[] => {
    if (!Array.isArray(ids) || !ids.every((id) => typeof id === 'string')) refuse(`${list} is not a list of pane ids`);
    // A repeated id is dropped rather than refused, and the set keeps the order of first
    // appearance.
    return [...new Set(ids.map((id) => paneOf(list, id)))];
  };
  // Shared by the surfaces and side tab loops, so a tab cannot be in two panes, twice in one
  // pane's side tabs, or in both places.
  const claimed = new Set<string>();
  const claim = ({ tabId }: SurfaceBase, path: string) => {
    if (claimed.has(tabId)) refuse(`${path}.tabId ${tabId} is used twice`);
    claimed.add(tabId);
  };

  if (typeof value.focusedId !== 'string') refuse('focusedId is not a string');
  const focusedId = paneOf('focusedId', value.focusedId);

  if (!isRecord(value.surfaces)) refuse('surfaces is not an object');
  const surfaces: Record<string, MainSurfaceRecord> = {};
  for (const [pane, stored] of Object.entries(value.surfaces)) {
    const path = `surfaces.${paneOf('surfaces', pane)}`;
    const surface = parseMainSurface(stored, path);
    claim(surface, path);
    surfaces[pane] = surface;
  }

  const panelOpenIds = paneList('panelOpenIds', value.panelOpenIds);
  // A layout stored without this field reads as an empty list; panelOpenIds has no such default
  // and is required.
  const thumbnailOpenIds = paneList('thumbnailOpenIds', value.thumbnailOpenIds ?? []);

  if (!isRecord(value.sideTabs)) refuse('sideTabs is not an object');
  const sideTabs: Record<string, SideTabRecord[]> = {};
  for (const [pane, stored] of Object.entries(value.sideTabs)) {
    const list = `sideTabs.${paneOf('sideTabs', pane)}`;
    if (!Array.isArray(stored)) refuse(`${list} is not a list`);
    sideTabs[pane] = stored.map((item, index) => {
      const tab = parseSideTab(item, `${list}[${index}]`);
      claim(tab, `${list}[${index}]`);
      return tab;
    });
  }

  if (!Array.isArray(value.openSurfaces)) refuse('openSurfaces is not a list');
  // An open surface may be the same tab that a pane shows. The two records must then agree on kind
  // and projectRoot, which this map makes possible to compare.
  const shownTabs = new Map(Object.values(surfaces).map((surface) => [surface.tabId, surface]));
  const listed = new Set<string>();
  const openSurfaces = value.openSurfaces.map((item, index) => {
    const path = `openSurfaces[${index}]`;
    const surface = parseMainSurface(item, path);
    const { tabId, kind, projectRoot } = surface;
    const pane = shownTabs.get(tabId);
    if (pane && pane.kind !== kind) refuse(`${path}.tabId ${tabId} is shown as a ${pane.kind}, not a ${kind}`);
    if (pane && pane.projectRoot !== projectRoot) refuse(`${path}.projectRoot differs from the pane showing ${tabId}`);
    // By now claimed holds the tabs of panes and side tabs together, so a claimed tab that no pane
    // shows must be a side tab.
    if (!pane && claimed.has(tabId)) refuse(`${path}.tabId ${tabId} is also a side tab`);
    if (listed.has(tabId)) refuse(`${path}.tabId ${tabId} is listed twice`);
    listed.add(tabId);
    return surface;
  });
  return { version: 2, tree, focusedId, surfaces, panelOpenIds, thumbnailOpenIds, sideTabs, openSurfaces };
}

/**
 * Walks depth first and adds each leaf to the one set passed down, which is how a pane repeated in
 * distant branches is found. The path grows on the way, as in tree.children[1].chatGroupId, to
 * locate the fault.
 */
function parseTree(node: unknown, path: string, panes: Set<string>): PaneTree {
  if (!isRecord(node)) refuse(`${path} is not an object`);
  if (node.kind === 'leaf') {
    const { chatGroupId } = node;
    if (!isPaneId(chatGroupId)) refuse(`${path}.chatGroupId ${shown(chatGroupId)} is not a pane id`);
    if (panes.has(chatGroupId)) refuse(`pane ${chatGroupId} appears twice in the tree`);
    panes.add(chatGroupId);
    return { kind: 'leaf', chatGroupId };
  }
  const { kind, axis, children, sizes } = node;
  if (kind !== 'split') refuse(`${path}.kind ${shown(kind)} is neither leaf nor split`);
  if (axis !== 'row' && axis !== 'column') refuse(`${path}.axis ${shown(axis)} is not row or column`);
  if (!Array.isArray(children) || children.length < 2) refuse(`${path}.children must hold at least two panes`);
  if (!Array.isArray(sizes) || sizes.length !== children.length) refuse(`${path}.sizes must have one size per child`);
  if (!sizes.every((size): size is number => Number.isFinite(size) && (size as number) > 0)) {
    refuse(`${path}.sizes must be positive numbers`);
  }
  const sum = sizes.reduce((total, size) => total + size, 0);
  // Leaves room for rounding: 0.5 and 0.5005 pass, 0.5 and 0.502 are refused. Accepted sizes are
  // returned as stored, not scaled to an exact 1.
  if (Math.abs(sum - 1) > 0.001) refuse(`${path}.sizes sum to ${sum}, not 1`);
  return {
    kind,
    axis,
    children: children.map((child, index) => parseTree(child, `${path}.children[${index}]`, panes)),
    sizes: [...sizes],
  };
}

function parseSurface(value: unknown, path: string): SurfaceRecord {
  if (!isRecord(value)) refuse(`${path} is not an object`);
  const { tabId, ordinal } = value;
  if (!SURFACE_KINDS.includes(value.kind)) {
    refuse(`${path}.kind ${shown(value.kind)} is not terminal, browser, plugin or folder`);
  }
  const kind = value.kind as SurfaceKind;
  // The kind is stored twice, in its own field and as the prefix of the tab id, and the two must
  // agree: a browser surface with a terminal: id is refused.
  if (typeof tabId !== 'string' || parseTabId(tabId)?.kind !== kind) {
    refuse(`${path}.tabId ${shown(tabId)} is not a ${kind} tab id`);
  }
  if (!isPositiveSafeInteger(ordinal)) refuse(`${path}.ordinal must be a positive integer`);
  const binding = parseBinding(value.binding, kind, `${path}.binding`);
  // The spread leaves the binding key out altogether when there is none, instead of setting it to
  // undefined.
  const base = { tabId, ordinal, ...(binding && { binding }) };
  switch (kind) {
    case 'plugin': {
      const { pluginId, viewId, title } = value;
      if (!isColonFreeName(pluginId)) refuse(`${path}.pluginId must be a colon-free name`);
      if (!isColonFreeName(viewId)) refuse(`${path}.viewId must be a colon-free name`);
      if (typeof title !== 'string' || title.trim() === '' || title.length > MAX_TITLE_LENGTH) {
        refuse(`${path}.title must be a non-empty name of at most ${MAX_TITLE_LENGTH} characters`);
      }
      return { kind, ...base, pluginId, viewId, title };
    }
    case 'folder': {
      // Null must be written out to mean no selection; a missing field goes on to absolutePath and
      // is refused.
      const selection = value.selection === null ? null : absolutePath(value.selection, `${path}.selection`);
      return { kind, ...base, path: absolutePath(value.path, `${path}.path`), selection };
    }
    case 'terminal':
    case 'browser':
      return { kind, ...base, ...parsePlace(value, kind, path) } as SideTabRecord;
  }
}

/**
 * A terminal may have a cwd but no url, and a browser a url but no cwd. Both fields must be
 * present, since undefined is not null and fails the checks.
 */
function parsePlace({ cwd, url }: Record<string, unknown>, kind: SurfaceKind, path: string) {
  if (cwd !== null && !(kind === 'terminal' && isPath(cwd))) {
    refuse(`${path}.cwd must be null or a terminal's absolute path`);
  }
  if (url === null) return { cwd, url };
  if (kind !== 'browser' || typeof url !== 'string') refuse(`${path}.url must be null or a page's address`);
  // URL.parse returns null for text that is not a URL, where the constructor would throw an error
  // that is not a Refused.
  const protocol = URL.parse(url)?.protocol;
  if (!protocol) refuse(`${path}.url ${shown(url)} is not a URL`);
  if (protocol !== 'http:' && protocol !== 'https:') refuse(`${path}.url must be http or https`);
  return { cwd, url };
}

function parseBinding(value: unknown, kind: SurfaceKind, path: string): TabBinding | undefined {
  if (value === undefined) return undefined;
  // Unlike elsewhere, an unknown key refuses the layout here instead of being dropped.
  if (!isRecord(value) || !hasOnly(value, ['owner', 'paneSessionId'])) refuse(`${path} is invalid`);
  const { owner, paneSessionId } = value;
  const actor = owner === undefined ? undefined : parseBrowserSessionActor(owner);
  if (owner !== undefined && (!actor || kind !== 'browser')) refuse(`${path}.owner is invalid`);
  if (paneSessionId !== undefined && !isFilledText(paneSessionId)) refuse(`${path}.paneSessionId is invalid`);
  return { ...(actor && { owner: actor }), ...(paneSessionId !== undefined && { paneSessionId }) };
}

/**
 * Returns undefined rather than refusing, so it can be used outside the layout parser, and
 * parseBinding turns that into a refusal. A session named as its own parent is invalid.
 */
export function parseBrowserSessionActor(value: unknown): BrowserSessionActor | undefined {
  if (!isRecord(value) || !hasOnly(value, ['sessionId', 'directParentSessionId'])) return undefined;
  const { sessionId, directParentSessionId } = value;
  if (!isFilledText(sessionId)) return undefined;
  if (directParentSessionId === undefined) return { sessionId };
  const isParent = isFilledText(directParentSessionId) && directParentSessionId !== sessionId;
  return isParent ? { sessionId, directParentSessionId } : undefined;
}

const hasOnly = (record: object, keys: readonly string[]) => Object.keys(record).every((key) => keys.includes(key));

function absolutePath(value: unknown, path: string): string {
  return isPath(value) ? value : refuse(`${path} must be an absolute path`);
}

function parseMainSurface(value: unknown, path: string): MainSurfaceRecord {
  const surface = parseSurface(value, path);
  // The cast holds because parseSurface has already refused everything that is not a record.
  const { projectRoot, usedAt } = value as Record<string, unknown>;
  const placed = { ...surface, projectRoot: absolutePath(projectRoot, `${path}.projectRoot`) };
  if (usedAt === undefined) return placed;
  if (isNonNegativeSafeInteger(usedAt)) return { ...placed, usedAt };
  // A bad time costs only the time: the surface is kept without usedAt, and the layout is still
  // accepted.
  console.warn(`[main-layout] dropped ${path}.usedAt ${shown(usedAt)}: not a time in milliseconds`);
  return placed;
}

function parseSideTab(value: unknown, path: string): SideTabRecord {
  const surface = parseSurface(value, path);
  if (surface.kind !== 'terminal' && surface.kind !== 'browser') {
    refuse(`${path}.kind ${shown(surface.kind)} is not terminal or browser`);
  }
  // The field is refused instead of dropped, and this must look at the raw value because
  // parseSurface does not copy projectRoot.
  if ((value as Record<string, unknown>).projectRoot !== undefined) {
    refuse(`${path}.projectRoot is not stored: a side tab belongs to its pane's conversation`);
  }
  return surface;
}

import type { SideTabRecord, SurfaceKind } from '../../../shared/main-layout.ts';
import { Emitter } from '../../../shared/event.ts';
import type { SidePanelOfPane, SidePanelState } from '../chat/pane/documents/side-panel-of-pane.ts';
import type { SideChatOfPane } from '../chat/state/chat-group-state.ts';
import type { PreviewTarget } from '../chat/transcript/changes/turn-changes.ts';
import type { SideTabSink } from '../shell/surfaces/side-tab-sinks.ts';
import { allocateTabId, type TerminalNumbers, terminalNumbers } from '../shell/surfaces/tab-ids.ts';
import { isMovable, type SideTab, type SideTabContent, type SideTabKind } from './tabs/side-tab.ts';

export interface SidePanelSnapshot extends SidePanelState {
  readonly tabs: readonly SideTab[];
  readonly sideChat: SideChatOfPane | null;
  /** A conversation that the side chat is to show; a new record for each request. */
  readonly sideChatRequest: { sessionId: string } | undefined;
  /** The changed file that is looked at. */
  readonly reviewPath: string | undefined;
}

interface PanelNeeds {
  /** Opens the panel or closes it. */
  setOpen: (open: boolean) => void;
  onTabsChanged: () => void;
  /** What the panel held when the window was last open. */
  restored?: readonly SideTabRecord[];
  terminals?: Pick<TerminalNumbers, 'numberOf'>;
}

const NO_TARGETS: readonly PreviewTarget[] = Object.freeze([]);

/** The panel beside one chat: its tabs, and what the pane asked it to show. It lives as long as the pane. */
export class SidePanelStore implements SidePanelOfPane {
  readonly #needs: PanelNeeds;
  readonly #terminals: Pick<TerminalNumbers, 'numberOf'>;
  readonly #changed = new Emitter<void>();
  readonly #targets = new Map<string, readonly PreviewTarget[]>();
  #sessionId = '';
  #isOpen = false;
  #count = 0;
  #state: SidePanelSnapshot = {
    panelHidden: false,
    panelVisible: false,
    tabs: [],
    activeTabId: null,
    targets: NO_TARGETS,
    sideChat: null,
    sideChatRequest: undefined,
    reviewPath: undefined,
  };

  readonly subscribe = this.#changed.event;
  readonly getSnapshot = (): SidePanelSnapshot => this.#state;

  constructor(needs: PanelNeeds) {
    this.#needs = needs;
    this.#terminals = needs.terminals ?? terminalNumbers;
    const tabs = (needs.restored ?? []).map((record): SideTab => {
      const { tabId: id, kind, cwd, url } = record;
      const ordinal = kind === 'terminal' ? this.#terminals.numberOf(id, record.ordinal) : record.ordinal;
      return { id, kind, mode: 'pinned', ordinal, cwd, ...(url && { content: { source: 'browser', url } }) };
    });
    this.#state = { ...this.#state, tabs };
  }

  /** The window has opened or closed the panel. Whoever closed it does not want an agent to open it again. */
  noteOpen = (isOpen: boolean): void => {
    if (isOpen === this.#isOpen) return;
    this.#isOpen = isOpen;
    this.#change({ panelHidden: !isOpen });
  };

  /** For the view, which alone knows what is on screen. */
  noteVisible = (panelVisible: boolean): void => {
    if (panelVisible !== this.#state.panelVisible) this.#change({ panelVisible });
  };

  /** The pane shows another conversation. */
  follow = (sessionId: string): void => {
    if (sessionId === this.#sessionId) return;
    this.#sessionId = sessionId;
    this.#change({ targets: this.#targets.get(sessionId) ?? NO_TARGETS });
  };

  addTarget = (sessionId: string, target: PreviewTarget): void => {
    const others = (this.#targets.get(sessionId) ?? []).filter(({ id }) => id !== target.id);
    this.#targets.set(sessionId, [...others, target]);
    if (sessionId === this.#sessionId) this.#change({ targets: this.#targets.get(sessionId)! });
  };

  openPanel = (): void => this.#needs.setOpen(true);
  closePanel = (): void => this.#needs.setOpen(false);

  openInEphemeral = (content: SideTabContent): void => this.#openContent(content, 'ephemeral');
  openPinned = (content: SideTabContent): void => this.#openContent(content, 'pinned');

  #openContent(content: SideTabContent, mode: SideTab['mode']): void {
    const { tabs } = this.#state;
    const known = tabs.find((tab) => isSameContent(tab.content, content));
    const reused = known ?? (mode === 'ephemeral' ? tabs.find((tab) => tab.mode === 'ephemeral') : undefined);
    const kind = content.source === 'browser' ? 'browser' : 'preview';
    const pinned = mode === 'pinned' || known?.mode === 'pinned';
    // A page keeps its own id: what is open in it goes with the tab, not with its place.
    const id = reused && reused.kind === kind && !isMovable(kind) ? reused.id : (known?.id ?? this.#newId(kind));
    const tab: SideTab = { id, kind, mode: pinned ? 'pinned' : 'ephemeral', content, ordinal: this.#nextOrdinal(kind) };
    const next = reused ? tabs.map((other) => (other === reused ? tab : other)) : [...tabs, tab];
    this.#change({ tabs: next, activeTabId: id });
  }

  /** Shows the tab of the kind. Of terminals and pages there may be several, so each request opens one more. */
  openKind = (kind: SideTabKind, cwd: string | null = null): void => {
    const known = isMovable(kind) ? undefined : this.#state.tabs.find((tab) => tab.kind === kind && !tab.content);
    if (known) return this.select(known.id);
    const id = this.#newId(kind);
    const ordinal = kind === 'terminal' ? this.#terminals.numberOf(id) : this.#nextOrdinal(kind);
    const tab: SideTab = { id, kind, mode: 'pinned', ordinal, ...(kind === 'terminal' && { cwd }) };
    this.#change({ tabs: [...this.#state.tabs, tab], activeTabId: id });
  };

  hasPage = (tabId: string): boolean => this.#state.tabs.some(({ id, kind }) => id === tabId && kind === 'browser');

  /** An agent opens a page. It comes to the front only when asked to: the user may be reading another one. */
  openAgentPage = (url: string, agentRequestId: string, active: boolean): string => {
    const id = this.#newId('browser');
    const ordinal = this.#nextOrdinal('browser');
    const content = { source: 'browser', url } as const;
    const tab: SideTab = { id, kind: 'browser', mode: 'pinned', ordinal, content, agentRequestId };
    this.#change({ tabs: [...this.#state.tabs, tab], ...(active && { activeTabId: id }) });
    return id;
  };

  /** An agent may load a page only where the user has none. */
  loadAgentPage = (tabId: string, url: string, agentRequestId: string): boolean => {
    const blank = this.#state.tabs.find(({ id, kind, content }) => id === tabId && kind === 'browser' && !content);
    if (!blank) return false;
    const tab: SideTab = { ...blank, content: { source: 'browser', url }, agentRequestId };
    this.#change({ tabs: this.#state.tabs.map((other) => (other === blank ? tab : other)) });
    return true;
  };

  openSideChat = (sessionId: string): void => {
    this.#change({ sideChatRequest: { sessionId } });
    this.openKind('side-chat');
    this.openPanel();
  };

  selectChange = (reviewPath: string): void => this.#change({ reviewPath });

  openReview = (path: string): void => {
    this.selectChange(path);
    this.openKind('review');
    this.openPanel();
  };

  /** It is loaded once, not again whenever the side chat comes back on screen. */
  forgetSideChatRequest = (): void => this.#change({ sideChatRequest: undefined });

  /** Without a tab the panel offers what can be opened. */
  select = (activeTabId: string | null): void => {
    if (activeTabId !== this.#state.activeTabId) this.#change({ activeTabId });
  };

  pin = (tabId: string): void => {
    const { tabs } = this.#state;
    if (tabs.some(({ id, mode }) => id === tabId && mode === 'ephemeral')) {
      this.#change({ tabs: tabs.map((tab) => (tab.id === tabId ? { ...tab, mode: 'pinned' } : tab)) });
    }
  };

  close = (tabId: string): void => this.#take(tabId);

  setUrl = (tabId: string, url: string): void => {
    const change = (tab: SideTab): SideTab =>
      tab.id === tabId ? { ...tab, content: { source: 'browser', url } } : tab;
    this.#change({ tabs: this.#state.tabs.map(change) });
  };

  setSideChat = (sideChat: SideChatOfPane | null): void => this.#change({ sideChat });

  /** How tabs get in and out when the window moves them. */
  readonly sink: SideTabSink = {
    activate: (tabId) => {
      const isHere = this.#state.tabs.some(({ id }) => id === tabId);
      if (isHere) this.select(tabId);
      return isHere;
    },
    adopt: ({ id, kind, ordinal }, url) => {
      if (!isSideKind(kind) || this.sink.activate(id)) return;
      const tab: SideTab = { id, kind, mode: 'pinned', ordinal, ...(url && { content: { source: 'browser', url } }) };
      this.#change({ tabs: [...this.#state.tabs, tab], activeTabId: id });
    },
    release: (tabId) => {
      const tab = this.#state.tabs.find(({ id, kind }) => id === tabId && isMovable(kind));
      if (!tab || !isMovable(tab.kind)) return undefined;
      this.#take(tabId);
      return { kind: tab.kind, ordinal: tab.ordinal };
    },
    snapshot: () => this.#state.tabs.flatMap(recordOf),
    open: () => this.openPanel(),
  };

  #take(tabId: string): void {
    const { tabs, activeTabId } = this.#state;
    const at = tabs.findIndex(({ id }) => id === tabId);
    if (at === -1) return;
    const left = tabs.toSpliced(at, 1);
    const next = activeTabId === tabId ? ((left[at] ?? left.at(-1))?.id ?? null) : activeTabId;
    this.#change({ tabs: left, activeTabId: next });
  }

  #newId(kind: SideTabKind): string {
    this.#count += 1;
    return isMovable(kind) ? allocateTabId(kind) : `${kind}-${this.#count}`;
  }

  #nextOrdinal(kind: SideTabKind): number {
    return Math.max(0, ...this.#state.tabs.filter((tab) => tab.kind === kind).map(({ ordinal }) => ordinal)) + 1;
  }

  #change(change: Partial<SidePanelSnapshot>): void {
    const before = this.#state.tabs;
    this.#state = { ...this.#state, ...change };
    this.#changed.fire();
    if (this.#state.tabs !== before) this.#needs.onTabsChanged();
  }
}

const isSideKind = (kind: SurfaceKind): kind is 'terminal' | 'browser' => kind === 'terminal' || kind === 'browser';

function isSameContent(a: SideTabContent | undefined, b: SideTabContent): boolean {
  if (a?.source === 'preview' && b.source === 'preview') return a.targetId === b.targetId;
  return a?.source === 'browser' && b.source === 'browser' && a.url === b.url;
}

function recordOf({ id: tabId, kind, ordinal, content, cwd = null }: SideTab): SideTabRecord[] {
  if (kind === 'terminal') return [{ tabId, ordinal, kind, cwd, url: null }];
  if (kind !== 'browser') return [];
  return [{ tabId, ordinal, kind, cwd: null, url: content?.source === 'browser' ? content.url : null }];
}

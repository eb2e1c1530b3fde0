/*
 * Keeps the cards of the dock window, one slot per panel id, and draws them in the current look
 * and language. The constructor looks up the page's elements and then listens to the dock: mounts,
 * unmounts, sizes and titles change the slots, while a theme sets the appearance at once and hands
 * its locale to the language helper, whose adopt callback stores it. Drawing needs both, so cards
 * may be mounted before either is known and appear with the redraw that finds the second.
 */
import type { DockGlobals } from '../../bridge/floating-dock-surface.ts';
import type { DockActivity, DockMount, DockTheme } from '../../contract/types/dock.ts';
import type { Locale } from '../../i18n/runtime.ts';
import { applySchemeColors, applyUiFont } from '../../shared/appearance/apply-appearance.ts';
import { requireScheme } from '../../shared/appearance/schemes.ts';
import type { HostAppearance } from '../renderer/theme/host-appearance.tsx';
import { DockLanguage, requireDockLocale } from './dock-language.ts';

export type CardFacts = Pick<DockMount, 'panelId' | 'payload' | 'authStatusTool'>;

export interface CardSurroundings {
  locale: Locale;
  appearance: HostAppearance;
}

/** Draws the card of one panel into its place. */
export interface CardPlace {
  draw: (card: CardFacts, surroundings: CardSurroundings) => void;
  remove: () => void;
}

interface Slot {
  facts: CardFacts;
  element: HTMLElement;
  title: HTMLElement;
  card: CardPlace;
}

// The page of the dock. It names every card itself: what a plugin draws can neither move the window nor call itself
// something else.
export class DockPage {
  readonly #document: Document;
  readonly #makeCard: (place: HTMLElement) => CardPlace;
  readonly #slots = new Map<string, Slot>();
  readonly #language: DockLanguage;
  #appearance: HostAppearance | undefined;
  #locale: Locale | undefined;

  constructor(dock: DockGlobals['qorDock'], document: Document, makeCard: (place: HTMLElement) => CardPlace) {
    this.#document = document;
    this.#makeCard = makeCard;
    const empty = this.#find('empty');
    this.#language = new DockLanguage({
      adopt: (locale) => {
        this.#locale = locale;
        empty.hidden = true;
        this.#redraw();
      },
      redraw: this.#redraw,
      showMessage: (text) => {
        empty.textContent = text;
        empty.hidden = false;
      },
    });
    // Looks up the ids used later once now, so that a page without one fails here, before the dock
    // gets its first listener, and not in the middle of an event.
    for (const id of ['dock', 'chrome', 'activity', 'conversation', 'summary', 'detail', 'bar', 'slots'])
      this.#find(id);
    dock.onActivity(this.#showActivity);
    this.#find('close').addEventListener('click', () => dock.requestClose());
    dock.onTheme(this.#applyTheme);
    dock.onMount(this.#mount);
    dock.onUnmount(({ panelId }) => {
      const slot = this.#slots.get(panelId);
      if (!slot) return;
      // Out of the map first, so that no later redraw draws into a removed card; the card is taken
      // down before its element leaves the page.
      this.#slots.delete(panelId);
      slot.card.remove();
      slot.element.remove();
    });
    dock.onResize(({ panelId, height }) => {
      const slot = this.#slots.get(panelId);
      if (slot) slot.element.style.height = `${height}px`;
    });
    dock.onRetitle(({ panelId, title }) => {
      const slot = this.#slots.get(panelId);
      if (slot) showTitle(slot.title, title);
    });
  }

  #find(id: string): HTMLElement {
    const element = this.#document.getElementById(id);
    if (!element) throw new Error(`Missing dock element: ${id}`);
    return element;
  }

  readonly #showActivity = (activity: DockActivity | null): void => {
    // No activity leaves all three texts at their default '', so words of the last activity do not
    // stay in the page.
    const { conversation = '', summary = '', detail = '', progress } = activity ?? {};
    this.#find('activity').hidden = activity === null;
    for (const [id, text] of Object.entries({ conversation, summary, detail })) this.#find(id).textContent = text;
    const bar = this.#find('bar');
    bar.hidden = typeof progress !== 'number';
    if (typeof progress === 'number') {
      // A fraction becomes a width held within the bar: 0.4 gives 40%, 1.7 gives 100%, -1 gives
      // 0%.
      (bar.firstElementChild as HTMLElement).style.width = `${100 * Math.min(1, Math.max(0, progress))}%`;
    }
  };

  /** One that names an unknown look or language changes nothing. */
  readonly #applyTheme = ({ theme, terminalFontFamily, font, locale: wanted }: DockTheme): void => {
    // Both lookups come before the first change, so a throw in either leaves the old appearance,
    // colours and font together.
    const scheme = requireScheme(theme.bundleId);
    const locale = requireDockLocale(wanted);
    this.#appearance = { ...(theme as HostAppearance), terminalFontFamily };
    applySchemeColors(scheme, this.#document);
    applyUiFont(font, this.#document);
    void this.#language.follow(locale);
  };

  readonly #mount = ({ panelId, payload, authStatusTool, title, height }: DockMount): void => {
    // A panel already in the dock keeps its slot, payload, title and height; a second mount for
    // its id is ignored.
    if (this.#slots.has(panelId)) return;
    const make = (name: string, className: string) => {
      const element = this.#document.createElement(name);
      element.className = className;
      return element;
    };
    const element = make('section', 'slot flex shrink-0 flex-col border-b border-border-subtle last:border-b-0');
    element.id = `slot-${panelId}`;
    element.style.height = `${height}px`;
    const head = make('div', 'slot-head drag-region flex h-7 shrink-0 items-center px-3');
    const name = make('h2', 'slot-title truncate text-meta font-medium text-muted-foreground');
    showTitle(name, title);
    const place = make('div', 'min-h-0 flex-1');
    head.append(name);
    element.append(head, place);
    this.#find('slots').append(element);
    const facts = { panelId, payload, ...(authStatusTool && { authStatusTool }) };
    this.#slots.set(panelId, { facts, element, title: name, card: this.#makeCard(place) });
    this.#redraw();
  };

  readonly #redraw = (): void => {
    const [locale, appearance] = [this.#locale, this.#appearance];
    // Until the first theme and the first adopted locale are both there, cards are only kept in
    // the map.
    if (!locale || !appearance) return;
    for (const { card, facts } of this.#slots.values()) card.draw(facts, { locale, appearance });
  };
}

function showTitle(element: HTMLElement, title: string): void {
  // The title attribute holds the whole name, because the truncate class may cut the visible one.
  element.textContent = title;
  element.title = title;
}

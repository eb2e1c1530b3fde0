// What the layer draws over a page: menus and dialogs. They live in closed shadow trees of the bridge's world, so the page can
// neither read nor press them, and they take their colours and sizes from the page's theme.
const LOOK = `
  * { box-sizing: border-box; font: inherit; color: inherit; }
  .panel {
    position: fixed; margin: 0; padding: 0.25rem; overflow: auto; max-height: 100%; user-select: none;
    app-region: no-drag; /* also over a page that is there to drag its window by */
    font: var(--type-size-14, 13px) / var(--type-leading-20, 1.4) var(--qor-font-family, system-ui, sans-serif);
    color: hsl(var(--popover-foreground, 0 0% 10%));
    background: hsl(var(--popover, 0 0% 100%)); border: 1px solid hsl(var(--border, 0 0% 80%));
    border-radius: var(--shape-radius-lg, 8px);
    box-shadow: var(--shadow-md-offsets, 0 4px 16px) hsl(var(--overlay, 0 0% 0%) / var(--shadow-alpha, 0.2));
  }
  .row {
    display: flex; align-items: center; gap: 0.5rem; width: 100%; min-height: 2rem; padding: 0 0.5rem; border: 0;
    background: none; border-radius: calc(var(--radius, 8px) - 0.15rem); text-align: start; outline: none;
  }
  .row:focus, .row[aria-expanded=true], .row[aria-selected=true] { background: hsl(var(--accent, 0 0% 90%)); }
  .row:disabled { opacity: 0.5; }
  .mark { width: 1rem; text-align: center; }
  .label { white-space: nowrap; overflow: hidden; text-overflow: ellipsis; }
  .side { margin-inline-start: auto; padding-inline-start: 1rem; }
  .quiet { color: hsl(var(--muted-foreground, 0 0% 40%)); font-size: var(--type-size-tiny, 11px); }
  hr { margin: 0.25rem 0; border: 0; border-top: 1px solid hsl(var(--border, 0 0% 80%)); }
  dialog.panel { inset: 0; margin: auto; padding: 1rem; user-select: text; width: min(28rem, 100% - 2rem); flex-direction: column; gap: 0.75rem; }
  dialog.panel[open] { display: flex; height: fit-content; }
  dialog.panel.wide { width: min(40rem, 100% - 2rem); }
  dialog::backdrop { background: hsl(var(--overlay, 0 0% 0%) / 0.4); }
  h2 { margin: 0; font-size: var(--type-size-16, 15px); font-weight: 600; overflow-wrap: anywhere; }
  p { margin: 0; white-space: pre-wrap; overflow-wrap: anywhere; max-height: 50vh; overflow: auto; }
  .buttons { display: flex; flex-wrap: wrap; justify-content: end; gap: 0.5rem; }
  .buttons button, .tool {
    min-height: 2rem; padding: 0 0.75rem; background: none; border: 1px solid hsl(var(--border, 0 0% 80%));
    border-radius: calc(var(--radius, 8px) - 0.15rem);
  }
  .buttons button:hover, .tool:hover { background: hsl(var(--accent, 0 0% 90%)); }
  .buttons button.main {
    background: hsl(var(--primary, 0 0% 15%)); color: hsl(var(--primary-foreground, 0 0% 100%)); border-color: transparent;
  }
  button:not(.row):focus-visible, input:focus-visible { outline: 2px solid hsl(var(--focus-ring, 210 90% 50%)); outline-offset: 1px; }
  input {
    width: 100%; min-height: 2rem; padding: 0 0.5rem; background: hsl(var(--background, 0 0% 100%));
    border: 1px solid hsl(var(--border-strong, 0 0% 60%)); border-radius: calc(var(--radius, 8px) - 0.15rem);
  }
  .list { height: 18rem; overflow: auto; border: 1px solid hsl(var(--border, 0 0% 80%)); padding: 0.25rem; }
`;

/**
 * The handle its opener gets. A closed root can't be had from the host element, whose `shadowRoot`
 * answers null, so this is the way to fill the layer and to take it down.
 */
export interface Overlay {
  readonly root: ShadowRoot;
  close(): void;
}

/**
 * Shows an empty host over the whole window and hands out its root; the caller puts the panel or
 * dialog into it. A manual popover closes neither on Escape nor on a click beside it, so the layer
 * stays until `close` is called.
 */
export function openOverlay(): Overlay {
  // Read before anything is shown, since what the caller puts into the layer may take the focus.
  const before = document.activeElement;
  const host = document.createElement('div');
  host.popover = 'manual'; // the top layer: above every guest, whatever its place in the document
  // `all: unset` has to come first, because it would undo declarations before it. It clears the
  // browser's own look of a popover but leaves custom properties alone, so the theme's variables
  // still reach the panel by inheritance.
  host.style.cssText =
    'all: unset; position: fixed; inset: 0; border: 0; padding: 0; background: none; overflow: visible';
  const root = host.attachShadow({ mode: 'closed' });
  const style = new CSSStyleSheet(); // the page's policy has no say in it
  style.replaceSync(LOOK);
  root.adoptedStyleSheets = [style];
  // Has to be in the document by now: `showPopover` throws for an element that isn't connected.
  document.documentElement.append(host);
  host.showPopover();
  return {
    root,
    close() {
      // A second call does nothing, and so can't pull the focus away from where the user has gone
      // since.
      if (!host.isConnected) return;
      // Goes before the focus returns: while a modal dialog stands in the root, the rest of the
      // page is inert and takes no focus.
      host.remove();
      if (before instanceof HTMLElement && before.isConnected) before.focus({ preventScroll: true });
    },
  };
}

/**
 * `false` and `undefined` are let in so that a caller can write `condition && part` in the list.
 */
type Parts = (Node | string | false | undefined)[];

export function element<K extends keyof HTMLElementTagNameMap>(
  tag: K,
  properties: Partial<HTMLElementTagNameMap[K]> = {},
  ...parts: Parts
): HTMLElementTagNameMap[K] {
  const made = Object.assign(document.createElement(tag), properties);
  // Strings become text nodes and are not parsed as markup. Without the filter, `append` would
  // write the words "false" and "undefined": ('Open', false) has to give one text node, not two.
  made.append(...parts.filter((part) => part !== false && part !== undefined));
  return made;
}

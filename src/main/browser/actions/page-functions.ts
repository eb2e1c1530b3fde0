// Run in the page, in a world of their own, where no script of the page can answer in its place. `this` is the element.

const FIND_EDITOR = `
  const edits = (node) => node?.isContentEditable || /^(?:INPUT|TEXTAREA)$/.test(node?.tagName);
  const focused = () => {
    let active = document.activeElement;
    while (active?.shadowRoot?.activeElement) active = active.shadowRoot.activeElement;
    return active;
  };
  const within = (node, element) => {
    for (let up = node; up; up = up.parentNode ?? up.host) if (up === element) return true;
    return false;
  };
  const editorOf = (element) => {
    if (edits(element)) return element;
    const active = focused();
    return edits(active) && within(active, element) ? active : element.querySelector('input, textarea, [contenteditable]');
  };`;

/** Where the element can be pressed: a place that nothing else covers, brought into view if need be. */
export const findPoint = `async function () {
  const element = this.nodeType === Node.ELEMENT_NODE ? this : this.parentElement;
  if (!element?.isConnected) return { missing: true };
  const belongs = (hit) => {
    for (let node = hit; node; node = node.assignedSlot ?? node.parentNode ?? node.host)
      if (node === element || node.control === element) return true;
    return false;
  };
  let cover;
  for (const block of ['nearest', 'center', 'start', 'end']) {
    element.scrollIntoView({ block, inline: block === 'nearest' ? 'nearest' : 'center', behavior: 'instant' });
    cover = undefined;
    for (const box of element.getClientRects()) {
      const [left, top] = [Math.max(box.left, 0), Math.max(box.top, 0)];
      const [width, height] = [Math.min(box.right, innerWidth) - left, Math.min(box.bottom, innerHeight) - top];
      if (width < 1 || height < 1) continue;
      for (const [across, down] of [[0.5, 0.5], [0.25, 0.25], [0.75, 0.25], [0.25, 0.75], [0.75, 0.75]]) {
        const [x, y] = [left + width * across, top + height * down];
        const hit = element.getRootNode().elementFromPoint(x, y);
        if (belongs(hit)) return { x, y };
        cover ??= hit;
      }
    }
  }
  return cover ? { cover: cover.tagName.toLowerCase() } : { hidden: true };
}`;

/** What pressing the element would send, as far as words tell. Without an element: what has the focus. */
export const readActivationWords = `function () {
  ${FIND_EDITOR}
  const element = this === globalThis ? focused() : this.nodeType === Node.ELEMENT_NODE ? this : this.parentElement;
  if (!element || element === document.body) return null;
  const BUTTONS = 'button, input[type=submit], input[type=image], input[type=button], [role=button], [role=menuitem]';
  const SCOPES = 'form, dialog, [role=form], [role=dialog], [role=alertdialog]';
  const nearest = (selector) => {
    for (let node = element; node; node = node.parentNode ?? node.host)
      if (node.nodeType === Node.ELEMENT_NODE && Element.prototype.matches.call(node, selector)) return node;
    return null;
  };
  const attribute = (node, name) => Element.prototype.getAttribute.call(node, name) ?? '';
  const wordsOf = (node) =>
    [...['aria-label', 'title', 'value', 'name', 'id', 'alt'].map((name) => attribute(node, name)), node.innerText ?? '']
      .join(' ')
      .slice(0, 1000);
  const button = nearest(BUTTONS);
  const scope = nearest(SCOPES);
  const labelledBy = scope && attribute(scope, 'aria-labelledby').split(/\\s+/).map((id) => document.getElementById(id)?.innerText ?? '');
  const outside = scope instanceof HTMLFormElement ? [...document.querySelectorAll('button[form], input[form]')].filter((node) => node.form === scope) : [];
  return {
    isButton: button !== null,
    words: wordsOf(button ?? element),
    form: scope && {
      name: [...['aria-label', 'title', 'name', 'id'].map((name) => attribute(scope, name)), ...labelledBy].join(' '),
      buttons: [...Element.prototype.querySelectorAll.call(scope, BUTTONS), ...outside.filter((node) => node.matches(BUTTONS))].slice(0, 100).map(wordsOf),
    },
  };
}`;

/** Puts the text in the place of what the field holds, as a user's typing would: the page hears of it and may refuse. */
export const fillField = `function (text) {
  ${FIND_EDITOR}
  this.focus();
  const field = editorOf(this);
  if (!field) return false;
  field.focus();
  if (/^(?:date|time|datetime-local|month|week|range|color)$/.test(field.type ?? '')) {
    field.value = text;
    for (const type of ['input', 'change']) field.dispatchEvent(new Event(type, { bubbles: true, composed: true }));
    return true;
  }
  if (typeof field.select === 'function') field.select();
  else getSelection().selectAllChildren(field);
  if (text || field.value || field.textContent) document.execCommand(text ? 'insertText' : 'delete', false, text);
  return true;
}`;

/**
 * Reads the same kind of field that fillField writes, but leaves the focus where it is. For a
 * container that holds two inputs, the focused one is read; if neither has the focus, the first
 * one in the document is. The `??` matters: an empty input answers with its empty value, and only
 * an element without `value`, such as a contenteditable one, answers with its visible text. Null
 * means that no field was found, which is different from an empty field.
 */
export const readField = `function () {
  ${FIND_EDITOR}
  const field = editorOf(this);
  return field ? (field.value ?? field.innerText) : null;
}`;

/**
 * Calling focus() does nothing on an element that cannot take it, so the answer comes from where
 * the focus really is afterwards. Focus on a descendant counts as well. Take a custom element that
 * passes the focus to an input in its open shadow root: `focused` goes down from the host to that
 * input, and `within` climbs from the input over the shadow root back to the host, so the answer
 * is true.
 */
export const focusElement = `function () {
  ${FIND_EDITOR}
  this.focus();
  return within(focused(), this);
}`;

/**
 * The same test as in focusElement without moving the focus, so it can be asked again later
 * without disturbing the page. It turns false when a script of the page or the user has moved the
 * focus out of the element, and stays true while the focus only moves between descendants.
 */
export const hasFocus = `function () {
  ${FIND_EDITOR}
  return within(focused(), this);
}`;

/**
 * A text node has no `matches`, so its parent element answers for it and must exist. `:hover` also
 * holds while the pointer is over a descendant, so a button counts as hovered when the pointer
 * rests on the icon inside it. It reflects where the browser last placed the pointer, not whether
 * the element can be pressed there.
 */
export const isHovered = `function () {
  return (this.nodeType === Node.ELEMENT_NODE ? this : this.parentElement).matches(':hover');
}`;

/** Answers whether the option is there and can be chosen. */
export const selectOption = `function (value) {
  const option = [...this.options].find((one) => one.value === value);
  if (!option || this.disabled || this.multiple || option.disabled || option.parentElement.disabled) return false;
  if (option.selected) return true;
  option.selected = true;
  for (const type of ['input', 'change']) this.dispatchEvent(new Event(type, { bubbles: true, composed: true }));
  return true;
}`;

/**
 * Expects a select element. Null means that there is no single choice: with nothing selected
 * `value` would be an empty string, which an option may really have, and with two selected it
 * would name only the first. Since selectOption answers true whatever the page's listeners did
 * with its events, this reading shows which choice is left standing after them.
 */
export const readSelected = `function () {
  return this.selectedOptions.length === 1 ? this.value : null;
}`;

/** Answers with the next picture that the page draws of itself. */
export const nextFrame = `new Promise((done) => {
  const look = () => (innerWidth > 0 && innerHeight > 0 ? done(true) : requestAnimationFrame(look));
  requestAnimationFrame(look);
})`;

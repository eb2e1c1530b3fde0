// Whether the user could see an element: nothing hides it, and neither the window nor a scrolled ancestor cuts all of it off.
export function isElementVisible(element: Element): boolean {
  const { ownerDocument: document } = element;
  const view = document.defaultView;
  if (!element.isConnected || document.visibilityState !== 'visible' || !view) return false;
  const own = element.getBoundingClientRect();
  const clip = {
    left: Math.max(0, own.left),
    top: Math.max(0, own.top),
    right: Math.min(view.innerWidth, own.right),
    bottom: Math.min(view.innerHeight, own.bottom),
  };
  if (own.width <= 0 || own.height <= 0 || isEmpty(clip)) return false;

  // What is fixed to the window is cut off by no ancestor, up to one that holds fixed elements itself.
  let isClipped = true;
  for (let node: Element | null = element; node; node = node.parentElement) {
    const style = view.getComputedStyle(node);
    if (hides(style) || node.hasAttribute('hidden')) return false;
    if (!isClipped && holdsFixed(style)) isClipped = true;
    if (isClipped && node !== element) {
      const box = node.getBoundingClientRect();
      if (cutsOff(style.overflowX || style.overflow)) {
        clip.left = Math.max(clip.left, box.left);
        clip.right = Math.min(clip.right, box.right);
      }
      if (cutsOff(style.overflowY || style.overflow)) {
        clip.top = Math.max(clip.top, box.top);
        clip.bottom = Math.min(clip.bottom, box.bottom);
      }
      if (isEmpty(clip)) return false;
    }
    if (style.position === 'fixed') isClipped = false;
  }
  return true;
}

/** Only whether it has a place of its own and may be used: what the focus can go to. */
export function isFocusable(element: Element): boolean {
  const { ownerDocument: document } = element;
  if (!element.isConnected || document.visibilityState !== 'visible' || element.closest('[inert], [hidden]'))
    return false;
  const { width, height } = element.getBoundingClientRect();
  const { display, visibility } = getComputedStyle(element);
  return width > 0 && height > 0 && display !== 'none' && visibility !== 'hidden';
}

interface Area {
  left: number;
  top: number;
  right: number;
  bottom: number;
}

const isEmpty = ({ left, top, right, bottom }: Area) => right <= left || bottom <= top;

const hides = ({ display, visibility, opacity, contentVisibility }: CSSStyleDeclaration) =>
  display === 'none' ||
  visibility === 'hidden' ||
  visibility === 'collapse' ||
  Number.parseFloat(opacity) === 0 ||
  contentVisibility === 'hidden';

const holdsFixed = ({ transform, perspective, filter, contain }: CSSStyleDeclaration) =>
  [transform, perspective, filter].some((value) => value && value !== 'none') ||
  /\b(?:paint|layout|strict|content)\b/.test(contain);

const cutsOff = (overflow: string) => /^(?:hidden|clip|auto|scroll|overlay)$/.test(overflow);

// Input that commands bring into a page: whose it is, and where it may not go.
import { CodedError } from '../shared/coded-error.ts';
import type { ForwardedInput } from './types.ts';

// No mouse turns around its own axis: this marks the events that commands produce.
export const AGENT_TWIST = 77;

/** In seconds since 1970. A key that is older than the page it arrives in was pressed by nobody. */
export const AGENT_KEY_TIME = 1;

const MODIFIERS: Record<string, number> = { alt: 1, control: 2, meta: 4, shift: 8 };
const BUTTONS: Record<string, number> = { leftbuttondown: 1, rightbuttondown: 2, middlebuttondown: 4 };
const TYPES = {
  mouseDown: 'mousePressed',
  mouseUp: 'mouseReleased',
  mouseMove: 'mouseMoved',
  mouseLeave: 'mouseMoved',
  mouseWheel: 'mouseWheel',
} as const;

export function mouseEvent(event: ForwardedInput) {
  const { type, x, y, button, clickCount = 0, modifiers = [], deltaX = 0, deltaY = 0 } = event;
  const bits = (of: Record<string, number>) => modifiers.reduce((sum, name) => sum | (of[name] ?? 0), 0);
  const buttons = bits(BUTTONS);
  const held = type === 'mouseDown' || type === 'mouseUp' || buttons > 0;
  return {
    type: TYPES[type],
    ...(type === 'mouseLeave' ? { x: -1, y: -1 } : { x, y }),
    button: held ? button : ('none' as const),
    buttons,
    clickCount,
    modifiers: bits(MODIFIERS),
    ...(type === 'mouseWheel' && { deltaX: -deltaX, deltaY: -deltaY }), // the protocol counts the other way
  };
}

// Text that is sent as such goes to whatever has the keyboard, which may be our own window, and nothing marks it.
export function refuseUnaimedText(method: string): void {
  if (method === 'Input.insertText' || method === 'Input.imeSetComposition')
    throw new CodedError('gesture-refused', `${method}: nobody can say which page would receive it`);
}

// Our windows grant what a user asked for with a key or a click. Nothing may produce one in the user's place.
export function refuseForgedGesture(method: string, params: object): void {
  if (method.startsWith('Input.') || (params as { userGesture?: boolean }).userGesture)
    throw new CodedError('gesture-refused', `${method}: input to a window comes from the user alone`);
}

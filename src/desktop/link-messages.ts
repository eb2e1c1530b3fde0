// What passes between a bridge and the main process, on the binding and back.
import type { GuestState } from '../shared/guest-element.ts';

export type FromPage =
  | ['invoke', id: number, channel: string, args: unknown[]]
  | ['send', channel: string, args: unknown[]]
  | ['paths', id: number, files: number, count: number]
  | ['ask', id: number, question: keyof Questions, args: unknown[]]
  | ['done', id: number, value: unknown, error?: string]
  | ['window', news: WindowNews]
  | ['guest', news: GuestNews];

export type ToPage =
  | ['event', channel: string, args: unknown[]]
  | ['answer', id: number, value: unknown]
  | ['failed', id: number, message: string]
  | ['do', id: number, order: keyof Orders, args: unknown[]];

export type WindowNews =
  | { kind: 'state'; focused: boolean; visible: boolean }
  | { kind: 'open'; url: string }
  | { kind: 'file-chooser' }
  | { kind: 'accelerator'; accelerator: string }
  | { kind: 'zoom'; direction: 'in' | 'out' }
  | { kind: 'menu'; menu: ContextMenuRequest }
  | { kind: 'screen'; locked: boolean };

/** What only a script in the guest can see. */
export type GuestNews =
  | { kind: 'cursor'; cursor: string }
  | { kind: 'input'; type: string; x: number; y: number; button?: number; key?: string; twist?: number }
  | { kind: 'menu'; menu: ContextMenuRequest }
  | { kind: 'keys'; keys: string; press: KeyPress }
  | { kind: 'focus'; focused: boolean }
  | { kind: 'notifications' }
  | { kind: 'head'; title: string; favicons: string[] };

export interface KeyPress {
  key: string;
  code: string;
  ctrlKey: boolean;
  metaKey: boolean;
  altKey: boolean;
  shiftKey: boolean;
}

export interface ContextMenuRequest {
  x: number;
  y: number;
  isEditable: boolean;
  selectionText: string;
  linkURL: string;
  srcURL: string;
  canCut: boolean;
  canCopy: boolean;
  canPaste: boolean;
}

export interface GuestRequest {
  src: string;
  partition: string;
}

/** What the layer's script in a page asks of the main process. */
export interface Questions {
  /** A guest may attach under this number, or not at all. */
  attach(request: GuestRequest): number | undefined;
  detached(guest: number): void;
  navigate(guest: number, url: string): void;
  step(guest: number, way: 'back' | 'forward' | 'stop'): void;
  tell(guest: number, channel: string, args: unknown[]): void;
  permission(guest: number, request: { permission: string; url: string; userGesture: boolean }): boolean;
  /** The number under which the new page attaches, or nothing when it may not open. */
  listFolder(folder: string): FolderListing;
  open(guest: number, request: { url: string; disposition: string }): number | undefined;
  dialog(guest: number, request: PageDialog): DialogAnswer;
  /** The user or its page closes a view. */
  dismiss(guest: number): void;
}

export interface PageDialog {
  type: 'alert' | 'confirm' | 'prompt';
  message: string;
  value: string;
  url: string;
}

export interface DialogAnswer {
  accept: boolean;
  text?: string;
}

export interface MenuEntry {
  id: number;
  type?: 'normal' | 'separator' | 'radio' | 'checkbox';
  label?: string;
  sublabel?: string;
  /** Shown only. */
  accelerator?: string;
  enabled?: boolean;
  checked?: boolean;
  submenu?: MenuEntry[];
}

export interface MessageBox {
  title: string;
  detail?: string;
  buttons: string[];
  /** The one that has the focus; the first when absent. */
  defaultButton?: number;
  /** What Escape answers; the last when absent. */
  cancelButton?: number;
  /** Asks for a text, beginning with this one. */
  value?: string;
}

export interface MessageAnswer {
  button: number;
  value?: string;
}

export interface PathQuestion {
  title: string;
  message?: string;
  startIn: string;
  multiple?: boolean;
  /** Asks where to save under this name, and not for folders. */
  saveAs?: string;
  texts: Record<'folder' | 'name' | 'up' | 'cancel' | 'choose', string>;
}

export interface FolderListing {
  path: string;
  parent: string;
  /** What stands before a name in this folder. */
  join: string;
  entries: { name: string; path: string; isFolder: boolean }[];
  error?: string;
}

export type EditCommand = 'undo' | 'redo' | 'cut' | 'copy' | 'paste' | 'pasteAndMatchStyle' | 'delete' | 'selectAll';

export interface FloatingFrame {
  title: string;
  closeLabel: string;
}

export interface Placement {
  bounds: { x: number; y: number; width: number; height: number };
  clip: { x: number; y: number; width: number; height: number };
  radius: number;
}

/** What the main process orders of it. */
export interface PageOrders {
  report(guest: number, event: string, state: Partial<GuestState>, detail?: unknown): void;
  reload(guest: number): void;
  focus(guest: number): void;
  borrowFocus(guest: number): void;
  returnFocus(guest: number): void;
  zoom(guest: number, factor: number): void;
  mute(guest: number, muted: boolean): void;
  origin(guest: number): { x: number; y: number };
  userAgent(guest: number, name: string): void;
  clearData(guest: number): Promise<void>;
  createView(guest: number, partition: string, isPointerTransparent: boolean): void;
  placeView(guest: number, placement: Placement | null): void;
  floatView(guest: number, frame: FloatingFrame): void;
  removeView(guest: number): void;
  /** The user pressed it in a guest that has no use for it. */
  pressKey(press: KeyPress): void;
}

/** And what the bridge itself does, out of the page's reach. */
export interface BridgeOrders extends DesktopOrders {
  /** The accelerators by the keys that are held for them. */
  accelerators(keys: Record<string, string>): void;
  popupMenu(entries: MenuEntry[], x: number, y: number): Promise<number | undefined>;
  showMessage(box: MessageBox): Promise<MessageAnswer>;
  choosePath(question: PathQuestion): Promise<string[]>;
  chooseFiles(multiple: boolean, accept: string): Promise<string[]>;
}

export interface DesktopOrders {
  edit(command: EditCommand): Promise<void>;
  notify(notification: NotificationText): Promise<'clicked' | 'closed'>;
  copyText(text: string): Promise<void>;
  copyImage(png: Uint8Array<ArrayBuffer>): Promise<void>;
  workArea(): Promise<{ x: number; y: number; width: number; height: number }>;
}

export interface NotificationText {
  title: string;
  body?: string;
  silent?: boolean;
}

export interface Orders extends PageOrders, BridgeOrders {}

export interface Layer {
  ask<Q extends keyof Questions>(question: Q, ...args: Parameters<Questions[Q]>): Promise<ReturnType<Questions[Q]>>;
  serve(obey: (order: keyof PageOrders, ...args: any[]) => unknown): void;
}

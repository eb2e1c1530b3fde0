// What the request handlers need of the desktop layer's messaging, and no more: tests pass plain objects.
export interface MessageSender {
  readonly contents: MessageTarget & {
    readonly id: number;
    readonly kind: 'window' | 'guest' | 'popup';
    /** What the user dropped on the page or chose in it. */
    readonly givenPaths?: ReadonlySet<string>;
  };
  readonly frame: { readonly isMain: boolean; readonly url: string };
}

export interface MessageTarget {
  readonly destroyed: boolean;
  send(channel: string, ...args: unknown[]): void;
}

export interface MessageWindow {
  readonly contents: MessageTarget & { readonly id: number };
}

type Listener<Answer> = (sender: MessageSender, ...args: any[]) => Answer;

export interface Messages {
  handle(channel: string, listener: Listener<unknown>): void;
  handleSync(channel: string, listener: Listener<unknown>): void;
  on(channel: string, listener: Listener<void>): () => void;
}

// Channels of the Telegram connection.
export {};

declare module '../channel-map.ts' {
  interface RequestMap {}
  interface EventMap {}
}

// Channels of native menus.
export {};

declare module '../channel-map.ts' {
  interface RequestMap {}
  interface EventMap {}
}

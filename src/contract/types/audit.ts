// Channels of the audit log and data-loss prevention.
export {};

declare module '../channel-map.ts' {
  interface RequestMap {}
  interface EventMap {}
}

// Channels of permissions, sandbox and approvals.
export {};

declare module '../channel-map.ts' {
  interface RequestMap {}
  interface EventMap {}
}

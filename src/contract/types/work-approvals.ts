// Channels of approvals that wait for the user.
export {};

declare module '../channel-map.ts' {
  interface RequestMap {}
  interface EventMap {}
}

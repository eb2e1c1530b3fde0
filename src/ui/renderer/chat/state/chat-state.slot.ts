/*
 * Registers one window service: each creation yields a new ChatGroupRegistry under chatGroups, the
 * name that WindowServices is extended with.
 */
import { defineSlots } from '../../shell/slot-lists.ts';
import { ChatGroupRegistry } from './chat-group-registry.ts';

declare module '../../shell/window-services.ts' {
  interface WindowServices {
    chatGroups: ChatGroupRegistry;
  }
}

export default defineSlots({
  services: [{ key: 'chat-groups', order: 5, create: () => ({ chatGroups: new ChatGroupRegistry() }) }],
});

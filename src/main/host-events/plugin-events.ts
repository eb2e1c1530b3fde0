export {};

// What plugins do that others in the main process care about.
declare module './host-events.ts' {
  interface HostEvents {
    'plugin.installed': { pluginId?: string; source?: 'local-dev' | 'marketplace' };
    'plugin.uninstalled': { pluginId?: string };
    /** A plugin looked for new mail. It comes from the plugin itself, so nothing about it is certain. */
    'email.watcher.poll.completed': Record<string, unknown>;
  }
}

// The fixed orders in which the host releases what the subsystems built. A module registers its function under one of
// these names; a name without a module is skipped, an unknown one is refused when the modules are put together.

// Begun one after the other, without waiting for what they start.
export const SERVICE_STOPS = [
  'active-vendor-wildcard',
  'auto-updater',
  'product-telemetry',
  'plugin-telemetry',
  'memory-maintenance',
  'memory-capture',
  'preference-refresh',
  'idle-scheduler',
  'remote-a2a-runtime',
  'routines-scheduler',
  'work-board-due-soon',
  'alerts',
  'main-turn',
  'side-chat-turn',
  'pane-chat-turns',
  'rationale-host',
  'pending-approvals',
  'pending-questions',
  'mcp-policy-refresh',
] as const;

// Each awaited before the next: the audit log closes after everything that writes to it.
export const SERVICE_CLOSINGS = ['mcp-servers', 'audit-logger', 'audit-service', 'tracing'] as const;

// The subsystems' own steps of a shutdown. Between them the host itself closes documents, stops the application
// services, releases containers and drains the child processes.
export const SHUTDOWN_STEPS = [
  'running-turns',
  'document-engine',
  'observation',
  'browser-tab-bindings',
  'local-api',
  'telegram-bridge',
  'tailnet-surface',
  'remote-a2a-receiver',
  'shutdown-routines',
  'subscription-runtimes',
  'broker-shells',
  'terminals',
  'os-sandbox',
] as const;

export type ServiceStop = (typeof SERVICE_STOPS)[number] | (typeof SERVICE_CLOSINGS)[number];
export type ShutdownStep = (typeof SHUTDOWN_STEPS)[number];

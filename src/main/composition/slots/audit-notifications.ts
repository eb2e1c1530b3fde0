import type { CompositionModule } from '../module.ts';

export const auditNotifications: CompositionModule = { name: 'audit-notifications' };

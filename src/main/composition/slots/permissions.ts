import type { CompositionModule } from '../module.ts';

export const permissions: CompositionModule = { name: 'permissions' };

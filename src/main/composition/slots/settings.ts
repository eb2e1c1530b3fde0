import type { CompositionModule } from '../module.ts';

export const settings: CompositionModule = { name: 'settings' };

import type { CompositionModule } from '../module.ts';

export const core: CompositionModule = { name: 'core' };

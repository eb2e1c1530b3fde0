import type { CompositionModule } from '../module.ts';

export const memory: CompositionModule = { name: 'memory' };

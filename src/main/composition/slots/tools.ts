import type { CompositionModule } from '../module.ts';

export const tools: CompositionModule = { name: 'tools' };

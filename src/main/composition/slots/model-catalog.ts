import type { CompositionModule } from '../module.ts';

export const modelCatalog: CompositionModule = { name: 'model-catalog' };

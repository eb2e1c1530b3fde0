import type { CompositionModule } from '../module.ts';

export const hooksGrants: CompositionModule = { name: 'hooks-grants' };

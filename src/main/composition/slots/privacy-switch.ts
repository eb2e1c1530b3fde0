import type { CompositionModule } from '../module.ts';

export const privacySwitch: CompositionModule = { name: 'privacy-switch' };

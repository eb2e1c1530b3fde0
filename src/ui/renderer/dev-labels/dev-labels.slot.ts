import type { QorNamespace } from '../../../bridge/globals.ts';
import { defineSlots } from '../shell/slot-lists.ts';
import { DevComponentLabels } from './dev-component-labels.tsx';

// Development builds draw the labels once somebody has asked for them in the console:
// localStorage.setItem('qor.devLabels', 'on'), and a reload.
const { qor } = globalThis as { qor?: QorNamespace };
const isWanted = qor?.env.isDev === true && localStorage.getItem('qor.devLabels') === 'on';

export default defineSlots({
  overlays: isWanted ? [{ key: 'dev-labels', order: 90, view: DevComponentLabels }] : [],
});

import { Suspense } from 'react';
import { ErrorBoundary } from '../kit/error-boundary.tsx';
import type { ViewSlot } from './slots.ts';

// Draws the views of a slot one after another. One that fails or still loads does not hold up its neighbours.
export function SlotViews<Props extends object>({ slots, props }: { slots: readonly ViewSlot<Props>[]; props: Props }) {
  return slots.map(({ key, view: View }) => (
    <ErrorBoundary key={key} boundaryName={key} compact>
      <Suspense>
        <View {...props} />
      </Suspense>
    </ErrorBoundary>
  ));
}

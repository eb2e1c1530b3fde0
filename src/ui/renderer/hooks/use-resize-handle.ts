/*
 * Holds one controller for the component's life, gives it the newest input after every commit and
 * ends its drag on unmount.
 */
import { useEffect, useLayoutEffect, useState } from 'react';
import { ResizeController, type ResizeInput } from './resize-controller.ts';

export function useResizeHandle(input: ResizeInput): ResizeController {
  const [controller] = useState(() => new ResizeController(input));
  useLayoutEffect(() => controller.follow(input));
  useEffect(() => () => controller.endDrag(), [controller]);
  return controller;
}

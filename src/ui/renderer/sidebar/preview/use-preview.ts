/*
 * Connects one control to the shared preview controller. The returned props report pointer, focus
 * and click, while effects pass on changed data and hide the preview when the control goes away.
 */
import { type FocusEvent, type PointerEvent, use, useCallback, useEffect, useId, useSyncExternalStore } from 'react';
import { PreviewContext, type PreviewData } from './preview-controller.ts';

const silent = () => () => {};

/** Makes a control previewable: spread the answer onto it. Its tooltip text becomes a description, since two would show. */
export function usePreview(data: PreviewData, loadPreview?: () => Promise<PreviewData>, tooltip?: string) {
  const previews = use(PreviewContext);
  const id = useId();
  // The snapshot is a plain boolean, so a control renders again only when its own preview appears
  // or goes, not for each row that is pointed at.
  const shown = useSyncExternalStore(
    previews?.subscribe ?? silent,
    useCallback(() => previews?.getSnapshot()?.id === id, [previews, id]),
  );
  // Callers may build a new data object on each render; as text, only a change of content runs the
  // effect.
  const text = JSON.stringify(data);
  useEffect(() => {
    if (shown) previews?.update(id, JSON.parse(text) as PreviewData);
  }, [previews, id, shown, text]);
  // With its id, a control that unmounts cannot hide another's preview.
  useEffect(() => () => previews?.hide(false, id), [previews, id]);

  // Stands after the hooks, which must run in the same order on every render.
  if (!previews) return tooltip ? { title: tooltip } : {};
  const show = (row: HTMLElement, immediate: boolean) => previews.show({ id, row, data, loadPreview }, immediate);
  return {
    ...(tooltip && { 'aria-description': tooltip }),
    ...(shown && { 'aria-describedby': previewElementId(id) }),
    onPointerEnter: (event: PointerEvent<HTMLElement>) => show(event.currentTarget, false),
    // Warm, so moving down the list shows the next row at once.
    onPointerLeave: () => previews.hide(true, id),
    onFocus: (event: FocusEvent<HTMLElement>) => {
      // A click moves the focus too, but says what it wants itself.
      if (event.target === event.currentTarget && event.target.matches(':focus-visible')) {
        show(event.currentTarget, true);
      }
    },
    onBlur: () => previews.hide(false, id),
    onClickCapture: () => previews.hide(),
  };
}

export const previewElementId = (id: string) => `sidebar-preview-${id}`;

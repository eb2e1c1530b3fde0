import 'katex/dist/katex.min.css';
import { render } from 'katex';

// Builds elements, never markup, and follows no command that would load or link something.
export function drawFormula(source: string, place: HTMLElement, displayMode: boolean): void {
  const limits = { output: 'html', strict: 'ignore', trust: false, maxSize: 20, maxExpand: 200 } as const;
  const drawing = document.createElement('span');
  try {
    render(source, drawing, { displayMode, ...limits });
  } catch {
    return; // a formula that is not finished, or wrong
  }
  place.replaceChildren(...drawing.childNodes);
}

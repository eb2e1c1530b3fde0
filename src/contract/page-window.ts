// What a window for one foreign page is told when it opens.
export const PAGE_WINDOW_PATH = '/page-window/index.html';

export interface PageWindowTexts {
  title: string;
  /** The page in it shows the title itself. */
  hidesTitle: boolean;
  partition: string;
  colors: Record<'dark' | 'light', { background: string; foreground: string }>;
  labels: Record<'minimize' | 'maximize' | 'restore' | 'close', string>;
}

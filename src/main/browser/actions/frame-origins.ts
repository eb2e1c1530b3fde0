import { browserOrigin } from '../tabs/browser-origin.ts';
import type { AgentPage } from './agent-page.ts';

interface FrameTree {
  readonly frame: { readonly url: string };
  readonly childFrames?: readonly FrameTree[];
}

/**
 * Of all frames in the page. Those of other sites are pages of their own to the browser, which names them to who attaches.
 */
export async function readFrameOrigins(page: AgentPage): Promise<(string | null)[]> {
  const urls: string[] = [];
  const leave = page.session.onEvent((method, { targetInfo }) => {
    if (method === 'Target.attachedToTarget' && targetInfo.type === 'iframe') urls.push(targetInfo.url);
  });
  const attach = { waitForDebuggerOnStart: false, flatten: true };
  const filter = [{ type: 'iframe' }, { exclude: true }];
  try {
    const { frameTree } = (await page.send('Page.getFrameTree')) as { frameTree: FrameTree };
    const add = ({ childFrames = [] }: FrameTree): void => {
      for (const child of childFrames) {
        urls.push(child.frame.url);
        add(child);
      }
    };
    add(frameTree);
    await page.send('Target.setAutoAttach', { autoAttach: true, ...attach, filter });
    await page.send('Target.setAutoAttach', { autoAttach: false, ...attach });
  } finally {
    leave();
  }
  return urls.map(browserOrigin);
}

// A small window above all others. The browser has one kind of such windows: it belongs to a window of ours, closes with it,
// has a title strip of its own, and holds a page only in a frame. There can be one at a time.
import { BridgeLink } from './bridge-link.ts';
import { Contents } from './contents.ts';
import type { MessageHub } from './messages.ts';
import { APP_ORIGIN } from './origins.ts';
import type { ProtocolClient } from './protocol.ts';
import type { Targets } from './targets.ts';
import type { AppPanel, PanelOptions, Rect } from './types.ts';
import { BRIDGE_WORLD, type Window } from './window.ts';

interface PanelNeeds {
  client: ProtocolClient;
  targets: Targets;
  hub: MessageHub;
  opener: Window;
  pageWorld: string;
  bridge: string[];
}

/**
 * Opens a blank window from the opener, attaches to it, installs the bridge and only then puts the
 * page in. The promise resolves when that page has loaded, so the caller gets a panel that is
 * ready.
 */
export async function openPanel(options: PanelOptions, needs: PanelNeeds): Promise<AppPanel> {
  const { client, targets, hub, opener, pageWorld, bridge } = needs;
  const openerId = opener.contents.session.targetId;
  const { width, height } = options.bounds;
  await opener.bridge.openPanelWindow(width, height);
  // The opener's id tells this window from those that other windows opened. The address is still
  // blank because the page comes later, into a frame.
  const { targetId } = await targets.find(
    (target) => target.openerId === openerId && target.type === 'page' && target.url === 'about:blank',
  );
  const session = await client.attach(targetId);
  const contents = new Contents({ client, session, kind: 'window', isFramed: true });
  const link = new BridgeLink({
    session,
    world: BRIDGE_WORLD,
    senderOf: (frameId) => contents.senderOf(frameId),
    take: (sender, message, reply) => {
      // Calls and messages go to the same hub that was handed in. A question about guests is
      // answered at once with its own second entry, so that the asking side doesn't wait for ever.
      if (message[0] === 'invoke' || message[0] === 'send') hub.receive(sender, message, reply);
      else if (message[0] === 'ask') reply(['failed', message[1], 'A panel shows no guests']);
    },
  });
  contents.sendToBridge = (channel, args) => link.send(channel, args);
  await contents.start();
  // Before the frame exists, so that the bridge is in place when the page's scripts start.
  await link.install(pageWorld, bridge);
  const { windowId } = await client.send('Browser.getWindowForTarget', { targetId });
  // The protocol says left and top for x and y: { x: 10, y: 20, width: 300, height: 200 } is sent
  // as { left: 10, top: 20, width: 300, height: 200 }.
  const setBounds = async ({ x, y, ...size }: Rect) => {
    await client.send('Browser.setWindowBounds', { windowId, bounds: { left: x, top: y, ...size } });
  };
  await setBounds(options.bounds);
  // Listens before the frame is made, or a quick load could be missed and the wait below never
  // end.
  const loaded = new Promise<void>((resolve) => contents.on('did-finish-load', resolve));
  // The braces keep `frame` from becoming a global of the blank document.
  const expression = `{
    const frame = document.createElement('iframe');
    frame.src = ${JSON.stringify(APP_ORIGIN + options.page)};
    frame.style.cssText = 'position: fixed; inset: 0; width: 100%; height: 100%; border: 0';
    document.body.append(frame);
  }`;
  await session.send('Runtime.evaluate', { expression });
  await loaded;
  return {
    contents,
    setBounds,
    close: () => void client.send('Target.closeTarget', { targetId }).catch(() => {}), // closed already
    onClosed: (listener) => contents.on('destroyed', listener),
  };
}

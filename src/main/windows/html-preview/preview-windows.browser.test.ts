/*
 * Opens real previews in a headless browser and checks that a document whose scripts run still
 * reaches no local port, and that hostile text in a request stays text. Requests pass through
 * parseHtmlPreviewRequest and PreviewWindows.open; the tests then question the page by evaluating
 * expressions in the guest, while listen records what arrives over TCP and UDP.
 */
import assert from 'node:assert/strict';
import { createSocket } from 'node:dgram';
import { once } from 'node:events';
import { mkdtemp, rm } from 'node:fs/promises';
import { createServer, type Socket } from 'node:net';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import { parseHtmlPreviewRequest } from './preview-request.ts';
import { PreviewWindows } from './preview-windows.ts';

const documentsPath = path.join(import.meta.dirname, '../../../../dist/pages');

async function openPreview(t: TestContext, request: object) {
  const home = await mkdtemp(path.join(tmpdir(), 'qor-preview-'));
  const previews = new PreviewWindows({ userDataPath: home, documentsPath, name: 'Qor', version: '1.0.0' }, true);
  // Registered before anything opens, so a failed open is cleaned up too. The browser has to stop
  // first, as its user data lies below home.
  t.after(async () => {
    await previews.stop();
    await rm(home, { recursive: true, force: true, maxRetries: 5 });
  });
  const checked = parseHtmlPreviewRequest(request);
  assert.ok(checked.ok);
  const { window, guest } = await previews.open(checked.options);
  const session = await guest.debug();
  const evaluate = async (expression: string) => {
    const answer = await session.send('Runtime.evaluate', { expression, awaitPromise: true, returnByValue: true });
    // An expression that throws, or whose promise rejects, fails here instead of passing on a
    // meaningless value.
    assert.equal(answer.exceptionDetails, undefined);
    return answer.result.value;
  };
  return { previews, window, evaluate };
}

/** Every way out of a page that does not end in a request which somebody could refuse. */
async function listen(t: TestContext) {
  const reached: string[] = [];
  const packets = createSocket('udp4', () => reached.push('packet'));
  await new Promise<void>((resolve) => packets.bind(0, '127.0.0.1', resolve));
  // A bare TCP server rather than an HTTP one, so a preconnect that sends no request counts as
  // well.
  const server = createServer((socket: Socket) => {
    reached.push('connection');
    socket.destroy();
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  t.after(() => {
    packets.close();
    server.close();
  });
  const { port } = server.address() as { port: number };
  return { reached, web: `http://127.0.0.1:${port}`, stun: `stun:127.0.0.1:${packets.address().port}` };
}

test('a previewed document runs its scripts when the user lets it, and reaches nobody', async (t) => {
  const { reached, web, stun } = await listen(t);
  const html = `<!doctype html><html><head><title>mine</title><link rel="preconnect" href="${web}"></head><body>
    <img src="${web}/image"><script src="${web}/script.js"></script>
    <script>
      fetch('${web}/fetch').catch(() => {});
      try { new WebSocket('${web.replace('http', 'ws')}'); } catch {}
      open('${web}/open');
      const call = new RTCPeerConnection({ iceServers: [{ urls: '${stun}' }] });
      call.createDataChannel('out');
      call.onicegatheringstatechange = () => {
        if (call.iceGatheringState !== 'complete') return;
        parent.postMessage('tried everything', '*');
        location.href = '${web}/?secret';
      };
      call.createOffer().then((offer) => call.setLocalDescription(offer));
    </script>`;
  const { evaluate } = await openPreview(t, { html, requiresScripts: true });
  const state = `[document.body.dataset.scriptEnabled, document.querySelector('iframe').getAttribute('sandbox')]`;
  // requiresScripts only adds the switch; allowScripts is not in the request, so the preview
  // starts with scripts off and an empty sandbox.
  assert.deepEqual(await evaluate(state), ['false', '']);
  // onmessage is set before the click, or the document's message could come too early. The 500 ms
  // after it leave time for the document's last step, the change of location, to show up at the
  // server.
  const tried = `new Promise((resolve) => {
    onmessage = ({ data }) => setTimeout(resolve, 500, data);
    document.querySelector('[data-render-html-script-toggle]').click();
  })`;
  assert.equal(await evaluate(tried), 'tried everything');
  assert.deepEqual(await evaluate(state), ['true', 'allow-scripts']);
  assert.deepEqual(reached, []);
});

test('no text of a request becomes part of the preview page, and its last window ends its browser', async (t) => {
  // Tries to end a title, a script and an attribute in turn. Its 72 characters stay under the
  // title limit of 120, so the heading can be compared with it whole.
  const hostile = `</title></script><script>ran = 1</script>"><img src=x onerror="ran = 2">`;
  const { window, evaluate } = await openPreview(t, {
    html: `<p>${hostile}</p>`,
    title: hostile,
    warnings: [hostile],
    themeTokens: { background: `0 0% 0%;}</style>${hostile}`, foreground: '1 2% 3%' },
  });
  const shown = `({ ran: typeof ran, title: document.querySelector('h1').textContent, images: document.images.length,
    ink: getComputedStyle(document.documentElement).getPropertyValue('--foreground') })`;
  assert.deepEqual(await evaluate(shown), { ran: 'undefined', title: hostile, images: 0, ink: '1 2% 3%' });
  // Listens from before the close, so the event cannot be missed.
  const closed = new Promise<void>((resolve) => window.on('closed', resolve));
  window.close();
  await closed;
});

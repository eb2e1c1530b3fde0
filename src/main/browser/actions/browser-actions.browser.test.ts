/*
 * Drives the browser actions against pages from a local server, in a window of the desktop shell.
 * The tests take refs from fresh snapshots, act through a lease for each action, and then look
 * into the page by a separate debugging session, so what an action claims is compared with what
 * the page got. Steps within a test build on each other: the page, its focus, its recorded events
 * and the answers to consent carry over from one to the next.
 */
import assert from 'node:assert/strict';
import { mkdtemp, realpath, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { inPage as inWindow } from '../../../../test/desktop/test-shell.ts';
import { browserOrigin } from '../tabs/browser-origin.ts';
import { openAgentPage, site } from './browser-actions.fixture.ts';

/**
 * Each part stands for one case: a password type with a capital letter, a submit button without a
 * type, a button in a closed shadow root, one covered by a paragraph, and a link 2500 pixels down
 * that must be scrolled to. Handlers write into the global `heard`, which the test reads
 * afterwards.
 */
const FORM = `<!doctype html><title>Form</title><style>body { margin: 0; height: 3000px }</style>
<h1>Order</h1>
<form action="/sent"><input aria-label="Name" name="name" value="old"><textarea aria-label="Notes"></textarea>
<input type="Password" aria-label="Secret"><input aria-label="Card" autocomplete="cc-number">
<select aria-label="Size"><option value="s">Small</option><option value="l">Large</option><option value="x" disabled>None</option></select>
<button type="button" onclick="heard.push('pressed')">Press me</button></form>
<form><button onclick="heard.push('paid')">Pay now</button></form>
<div contenteditable aria-label="Letter" role="textbox">Dear</div>
<x-card></x-card>
<canvas width="100" height="50" aria-label="Board" role="img"></canvas>
<iframe src="/inner"></iframe>
<div style="position: relative"><button onclick="heard.push('covered')">Under</button><p style="position: absolute; inset: 0; margin: 0">Cookies!</p></div>
<a href="/next" style="position: absolute; top: 2500px">Next page</a>
<script>
  heard = [];
  customElements.define('x-card', class extends HTMLElement {
    constructor() { super(); this.attachShadow({ mode: 'closed' }).innerHTML = '<button>Deep</button>'; }
    connectedCallback() { this.onclick = () => heard.push('deep'); }
  });
  document.querySelector('canvas').addEventListener('pointerdown', ({ isTrusted, offsetX }) => heard.push('canvas', isTrusted, offsetX));
</script>`;

test('an agent reads a page, fills its form, presses what it finds and follows a link', async (t) => {
  const url = await site(t, ({ url: path }) => (path === '/' ? FORM : `<title>${path}</title><h1>At ${path}</h1>`));
  const { actions, act, inPage, find, contents, tab, window } = await openAgentPage(t);
  const origin = new URL(url).origin;
  const at = await act((context) => actions.navigate(context, `${url}/`, origin));
  assert.deepEqual(at, { url: `${url}/`, title: 'Form' });

  const { text, refCount } = await act((context) => actions.snapshot(context));
  assert.ok(refCount > 8);
  assert.match(text, /^\s*- heading "Order" \[level=1\]$/m);
  assert.match(text, /- combobox "Size".*options=\[\{"value":"s","label":"Small","disabled":false\}/);
  // The frame appears by its origin alone, whose port differs in each run. The next check makes
  // sure that its heading did not slip in.
  assert.match(text, /- iframe "http:\/\/127\.0\.0\.1:\d+" \[contents omitted; no refs\]$/m);
  assert.ok(!text.includes('At /inner'));
  // Nothing happened since the snapshot above, so a delta has nothing to tell.
  assert.equal(
    (await act((context) => actions.snapshot(context, { delta: true }))).text,
    '(no changes since the previous snapshot)',
  );

  // The quotes belong to the search: they match the accessible name as the snapshot prints it, not
  // a word elsewhere in a line.
  const name = await find('"Name"');
  await act((context) => actions.type(context, { ref: name, text: 'Ada Lovelace' }));
  const notes = await find('"Notes"');
  await act((context) => actions.type(context, { ref: notes, text: 'two\nlines' }));
  const letter = await find('"Letter"');
  await act((context) => actions.type(context, { ref: letter, text: 'Hello' }));
  // Typing replaces what was there, so neither "old" nor "Dear" is left, and the line break in the
  // text area survives.
  assert.deepEqual(
    await inPage(
      `[document.querySelector('[name=name]').value, document.querySelector('textarea').value, document.querySelector('[contenteditable]').innerText]`,
    ),
    ['Ada Lovelace', 'two\nlines', 'Hello'],
  );

  for (const line of ['"Press me"', '"Deep"', '"Board"']) {
    const ref = await find(line);
    await act((context) => actions.click(context, ref));
  }
  // The canvas adds three entries: its name, `isTrusted` as for real input, and the offset 50, the
  // middle of its 100 pixels. With "pressed" and "deep" that makes five.
  assert.deepEqual(await inPage('heard'), ['pressed', 'deep', 'canvas', true, 50]);

  const size = await find('"Size"');
  // Chooses by the option's value "l", not by its label "Large".
  await act((context) => actions.select(context, size, 'l'));
  assert.equal(await inPage(`document.querySelector('select').value`), 'l');

  const secret = await find('"Secret"');
  const card = await find('"Card"');
  const pay = await find('"Pay now"');
  const under = await find('"Under"');
  // Each of these must be refused with its own code, which doubles as the message of the assertion
  // so that a failure names its case. The option "x" is disabled, "e99999" was never given out,
  // and 2001 pixels is one more than a scroll may have.
  for (const [code, work] of [
    ['sensitive-field', (context) => actions.type(context, { ref: secret, text: 'x' })],
    ['sensitive-field', (context) => actions.type(context, { ref: card, text: '4111' })],
    ['manual-submit-required', (context) => actions.click(context, pay)],
    ['element-covered', (context) => actions.click(context, under)],
    ['bad-select', (context) => actions.select(context, size, 'x')],
    ['use-click', (context) => actions.pressKey(context, 'Space', pay)],
    ['unknown-ref', (context) => actions.click(context, 'e99999')],
    ['bad-scroll', (context) => actions.scroll(context, size, 'down', 2001)],
  ] satisfies [string, Parameters<typeof act>[0]][])
    await assert.rejects(act(work), { code }, code);
  // Still the five entries from before: neither "paid" nor "covered" was added, so the refused
  // clicks did not reach their buttons.
  assert.equal(await inPage('heard.length'), 5);

  await act((context) => actions.scroll(context, size, 'down', 300));
  assert.equal(tab.controlMode, 'human'); // none of it passed for the user's own input
  const link = await find('"Next page"');
  await act((context) => actions.click(context, link));
  // No waiting is needed here, because the click returns only after the navigation that it caused
  // has come to its outcome.
  assert.equal(contents.url(), `${url}/next`);
  // The ref was taken on the form's page, and the tab now has another URL.
  await assert.rejects(
    act((context) => actions.click(context, link)),
    { code: 'stale-ref' },
  );
  assert.equal((await act((context) => actions.readText(context))).text, 'At /next');
  assert.equal(window.focused, true);
});

test('a page of the agent loads nothing that the user did not consent to', async (t) => {
  // Paths that the foreign server was really asked for. An empty list proves that no request went
  // out, which the URL of the tab alone could not.
  const asked: string[] = [];
  const foreign = await site(t, ({ url: path = '' }) => {
    asked.push(path);
    return '<title>Foreign</title><h1>Foreign</h1>';
  });
  const own = await site(t, ({ url: path }) => {
    if (path === '/redirect') return { location: `${foreign}/redirected` };
    return `<title>Own</title><h1>Own</h1><a href="${foreign}/linked">Elsewhere</a>`;
  });
  const { actions, act, find, contents, tab, tabs, inPage } = await openAgentPage(t);
  const consents: string[] = [];
  // The test swaps this function to play the user's answer. `authorizeSite` moves `agentOrigin`
  // only after it resolves, so a refusal leaves the agent where it was.
  let decide: (url: string) => Promise<void> = async () => {};
  const authorizeSite = async (url: string) => {
    consents.push(url);
    await decide(url);
    tab.agentOrigin = browserOrigin(url);
  };
  const page = { authorizeSite };
  await act((context) => actions.navigate(context, `${own}/`, own), page);
  await act((context) => actions.navigate(context, `${own}/#part`, own), page); // stays in its document
  // Only the own origin was approved, so the action fails with both origins in its message and the
  // tab stays at the address it had.
  await assert.rejects(
    act((context) => actions.navigate(context, `${own}/redirect`, own), page),
    (error: Error) => error.message.startsWith(`${own} redirected to ${foreign}; the redirect was not followed.`),
  );
  assert.equal(contents.url(), `${own}/#part`);

  const link = await find('"Elsewhere"');
  decide = async () => Promise.reject(new Error('the user said no'));
  await assert.rejects(
    act((context) => actions.click(context, link), page),
    /the user said no/,
  );
  // The list is still empty after the redirect and the refused link: both were stopped before a
  // request reached the foreign server.
  assert.deepEqual([contents.url(), asked], [`${own}/#part`, []]);

  // Between two actions the page goes there by itself. It is read only with the user's consent.
  await inPage(`location.href = '${foreign}/alone'; new Promise(() => {})`).catch(() => {});
  // The page now has another origin than `agentOrigin`, so even a reading action asks first and
  // passes the refusal on.
  await assert.rejects(
    act((context) => actions.snapshot(context), page),
    /the user said no/,
  );
  // The question names the full address that the page went to, not just its origin.
  assert.equal(consents.at(-1), `${foreign}/alone`);
  decide = async () => {};
  assert.match((await act((context) => actions.snapshot(context), page)).text, /heading "Foreign"/);

  // The user's first press in the page takes it from the agent, until he gives it back.
  const waiting = act((context) => actions.wait(context, { text: 'never said' }), page);
  await actions.prepare(tab, new AbortController().signal);
  // Sent to the contents directly and not through an action, so the authority takes it for the
  // user's input. That pauses the tab and ends the pending wait.
  contents.sendInput({ type: 'mouseDown', x: 5, y: 5, button: 'left', clickCount: 1 });
  await assert.rejects(waiting, /browser control is paused; ask the user to resume this tab/);
  assert.equal(tab.controlMode, 'human-paused');
  // After the resume the same tab can be read again under a new lease.
  assert.equal(tabs.resumeRecord(tab), true);
  assert.match((await act((context) => actions.readText(context), page)).text, /Foreign/);
});

/**
 * The suggestions show only while the search field has the focus, a drop needs the cancelled
 * `dragover`, and "At last" arrives after 300 milliseconds as two separate text nodes.
 */
const TRICKS = `<!doctype html><title>Tricks</title><input id="search" aria-label="Search" onfocus="hints.hidden = false" onblur="hints.hidden = true">
<ul id="hints" style="position: absolute; left: 300px" hidden><li>Suggestion</li></ul>
<button onclick="alert('Really?')">Ask</button>
<div id="source" draggable="true" aria-label="Card" role="group" style="width: 100px">Card</div>
<div id="target" aria-label="Tray" role="group" style="width: 100px; height: 50px">Tray</div>
<input type="file" aria-label="File"><button hidden>Hidden</button>
<script>
  keys = []; search.onkeydown = ({ key, isTrusted }) => keys.push(key, isTrusted);
  source.ondragstart = ({ dataTransfer }) => dataTransfer.setData('text/plain', 'the card');
  target.ondragover = (event) => event.preventDefault();
  target.ondrop = (event) => { event.preventDefault(); target.dataset.got = event.dataTransfer.getData('text/plain'); };
  setTimeout(() => document.body.append('At ', 'last'), 300);
</script>`;

test('keys, drags, files and questions of a page end as the agent is told', async (t) => {
  const url = await site(t, () => TRICKS);
  // The temporary folder can itself be a link, as on macOS, so its real path is taken first.
  const folder = await mkdtemp(path.join(await realpath(tmpdir()), 'qor-upload-'));
  const before = process.env.QOR_HOME;
  process.env.QOR_HOME = path.join(folder, 'home');
  t.after(async () => {
    // Assigning `undefined` to an environment variable would store the word "undefined", so an
    // unset one is deleted instead.
    if (before === undefined) delete process.env.QOR_HOME;
    else process.env.QOR_HOME = before;
    await rm(folder, { recursive: true, force: true });
  });
  const file = path.join(folder, 'letter.txt');
  await writeFile(file, 'Dear page');
  // Each pick returns this same array. Emptying it further down turns the next upload into a
  // cancelled one.
  const picked = [file];
  const { actions, act, find, inPage, window } = await openAgentPage(t, async () => picked);
  await act((context) => actions.navigate(context, `${url}/`, url));
  // Found only if the wait looks again after the late text has come and joins its two nodes.
  assert.deepEqual((await act((context) => actions.wait(context, { text: 'At last', timeMs: 20_000 }))).found, true);
  // With no time to wait it looks at the page as it is, and the name of a hidden button does not
  // count as text.
  assert.deepEqual((await act((context) => actions.wait(context, { text: 'Hidden', timeMs: 0 }))).found, false);

  // The user writes in the window all the while, and the page keeps the list that it shows only with the focus.
  await inWindow(window, `composer = document.body.appendChild(document.createElement('textarea')); composer.focus()`);
  const search = await find('"Search"');
  await act((context) => actions.type(context, { ref: search, text: 'word' }));
  await act((context) => actions.pressKey(context, 'ArrowLeft', search));
  await act((context) => actions.pressKey(context, 'Backspace'));
  // ArrowLeft puts the caret between "r" and "d", and Backspace, sent without a ref to the focused
  // field, removes the "r": "word" becomes "wod". `keys` holds just these two, so typing the word
  // raised no key events. The suggestions are still visible, so the page never saw a blur.
  assert.deepEqual(await inPage('[search.value, keys, hints.hidden]'), [
    'wod',
    ['ArrowLeft', true, 'Backspace', true],
    false,
  ]);
  // The user's text area kept the focus of the window and received none of the agent's characters.
  assert.deepEqual(await inWindow(window, '[document.activeElement === composer, composer.value]'), [true, '']);

  const [source, target] = [await find('"Card"'), await find('"Tray"')];
  await act((context) => actions.drag(context, source, target));
  // The text was set in `dragstart` and read in `drop`, so the whole sequence of drag events ran
  // with its data.
  assert.equal(await inPage('target.dataset.got'), 'the card');
  await act((context) => actions.hover(context, target));

  const input = await find('"File"');
  const uploaded = await act((context) => actions.upload(context, input));
  // "Dear page" is nine bytes long, for the file and for the sum.
  assert.deepEqual(uploaded, { status: 'selected', files: [{ name: 'letter.txt', bytes: 9 }], count: 1, bytes: 9 });
  assert.equal(await inPage(`document.querySelector('[type=file]').files[0].text()`), 'Dear page');
  picked.length = 0;
  assert.equal((await act((context) => actions.upload(context, input))).status, 'cancelled');

  const picture = await act((context) => actions.screenshot(context, { ref: target }));
  // The picture is cut to the element, whose style fixes it at 100 by 50.
  assert.deepEqual([picture.width, picture.height], [100, 50]);

  // Nobody presses anything in a window that shows nothing, but its pages can be read.
  const frame = () => inPage('new Promise((done) => requestAnimationFrame(() => done(true)))');
  window.minimize();
  // A frame answers true and the loop goes on; once none comes within a second, the sleep wins
  // with `undefined` and ends it.
  while (await Promise.race([frame(), sleep(1000)])); // the last frames still come
  await assert.rejects(
    act((context) => actions.click(context, target)),
    { code: 'tab-not-laid-out' },
  );
  // Taking the snapshot works while the window is minimized, unlike the click above. The click
  // below needs a drawn page, hence the wait for a frame after showing the window.
  const ask = await find('"Ask"');
  window.show();
  await frame();

  // The press was delivered before the alert opened, so the error has to say that it may have
  // acted.
  await assert.rejects(
    act((context) => actions.click(context, ask)),
    { code: 'dialog-open', mayHaveActed: true },
  );
  // The alert is still open, and reading is refused as well until it is answered.
  await assert.rejects(
    act((context) => actions.snapshot(context)),
    { code: 'dialog-open' },
  );
});

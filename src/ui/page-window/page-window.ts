/*
 * Dresses the frame around a guest page from the JSON in the shows query parameter: title,
 * colours, button labels and the guest's partition. Where the window and platform bridges are
 * present, it also wires the window buttons and the band; without them the page is still titled
 * and coloured and the guest added.
 */
import type { QorPlatform, QorWindow } from '../../bridge/globals.ts';
import type { PageWindowTexts } from '../../contract/page-window.ts';

// A window for one page that is not ours. The main process says what it is called and loads the page itself.
const asked = new URLSearchParams(location.search);
const { title, hidesTitle, partition, colors, labels } = JSON.parse(asked.get('shows') ?? '{}') as PageWindowTexts;
const { qorWindow, qorPlatform } = globalThis as { qorWindow?: QorWindow; qorPlatform?: QorPlatform };

document.title = title;
if (!hidesTitle) document.querySelector('h1')!.textContent = title;

for (const name of ['background', 'foreground'] as const) {
  // light-dark picks by the page's colour scheme, so one property serves both and needs no
  // listener.
  document.documentElement.style.setProperty(`--${name}`, `light-dark(${colors.light[name]}, ${colors.dark[name]})`);
}

// The browser paints the window's edge in this colour.
for (const scheme of ['light', 'dark'] as const) {
  const meta = document.createElement('meta');
  Object.assign(meta, {
    name: 'theme-color',
    media: `(prefers-color-scheme: ${scheme})`,
    content: colors[scheme].background,
  });
  document.head.append(meta);
}

const band = document.querySelector('header')!;
const button = (id: keyof PageWindowTexts['labels'], label: string, click?: () => void) => {
  const element = document.getElementById(id)!;
  element.title = label;
  element.setAttribute('aria-label', label);
  if (click) element.addEventListener('click', click);
};

if (qorWindow && qorPlatform) {
  band.dataset.windowControls = qorPlatform.windowControls;
  document.getElementById('controls')!.hidden = qorPlatform.windowControls === 'native';
  const toggleMaximize = () => void qorWindow.toggleMaximize();
  button('minimize', labels.minimize, () => void qorWindow.minimize());
  button('maximize', labels.maximize, toggleMaximize);
  button('close', labels.close, () => void qorWindow.close());
  // No click handler is passed here: the first one stays on the button, and another would toggle
  // twice per click.
  qorWindow.onMaximizedChanged((maximized) => button('maximize', maximized ? labels.restore : labels.maximize));
  band.addEventListener('dblclick', ({ target }) => {
    // Quick clicks on a button also reach the band as a double click and must not resize the
    // window.
    if (!(target as Element).closest('button')) toggleMaximize();
  });
}

const guest = document.createElement('qor-guest');
guest.setAttribute('partition', partition);
document.body.append(guest);

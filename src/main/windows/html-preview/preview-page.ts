/*
 * Builds the whole HTML text of a preview window. The document goes in twice, once under a policy
 * that lets scripts run and once under one that does not, both as base64 in the page's own script.
 * That script's render sets the frame's sandbox before srcdoc, because a changed sandbox counts
 * only from the frame's next load, and then brings the body's state and the switch into line. It
 * runs once at the start with allowScripts and again whenever the switch changes.
 */
import { t } from '../../../i18n/translate.ts';
import type { HtmlPreviewOptions } from './preview-request.ts';
import { buildHtmlPreviewThemeStyle } from '../../../shared/appearance/html-preview-theme.ts';

// The page of a preview window: a bar, and the document in a frame without an origin, where it reaches neither the bar nor
// the network. The user alone decides whether its scripts run.

export function buildHtmlPreviewCsp(scriptsAllowed: boolean): string {
  // base-uri and form-action do not fall back to default-src, so they have to be named. Without
  // scriptsAllowed no script-src is listed and scripts fall under 'none', which blocks them a
  // second time beside the empty sandbox.
  const directives = [
    "default-src 'none'",
    ...(scriptsAllowed ? ["script-src 'unsafe-inline' 'unsafe-eval'"] : []),
    "style-src 'unsafe-inline' data:",
    'img-src data:',
    'font-src data:',
    "base-uri 'none'",
    "form-action 'none'",
    "frame-ancestors 'none'",
  ];
  return policy(directives.join('; '));
}

export function buildHtmlPreviewPage(options: HtmlPreviewOptions): string {
  const { html, title, allowScripts, requiresScripts, warnings = [], themeTokens } = options;
  const theme = buildHtmlPreviewThemeStyle(themeTokens);
  // The document's own head and body tags merge with what stands before them, so nothing of it comes first.
  const document = (scriptsAllowed: boolean) =>
    base64(`<!doctype html><meta charset="utf-8">${buildHtmlPreviewCsp(scriptsAllowed)}${theme}${html}`);
  // A title of blanks trims to an empty string, and || then takes the default; ?? would keep it
  // empty.
  const name = escapeHtml(title?.trim() || t('be_renderHtmlPreview.defaultTitle'));
  // Without warnings this is an empty string, and the template leaves the whole paragraph out.
  const joined = escapeHtml(warnings.join(', '));
  const [on, off] = [t('be_renderHtmlPreview.jsAllowed'), t('be_renderHtmlPreview.jsBlocked')];
  // With requiresScripts false there is no switch: render stops once the frame and the body are
  // set, and allowScripts alone decides.
  const scripts = requiresScripts
    ? `<label><input type="checkbox" data-render-html-script-toggle>JavaScript<span data-render-html-script-state></span></label>`
    : `<span class="pill">${escapeHtml(t('be_renderHtmlPreview.jsNone'))}</span>`;
  // The frame inherits this policy. It names no frames: the document could otherwise send itself to an address that tells
  // what it knows.
  return `<!doctype html><html><head><meta charset="utf-8">${policy(
    "default-src 'none'; script-src 'unsafe-inline' 'unsafe-eval'; style-src 'unsafe-inline'; img-src data:; font-src data:",
  )}<title>${name}</title>${theme}${STYLE}</head>
<body data-script-enabled="${allowScripts}">
<header><h1>${name}</h1><span class="pill">${escapeHtml(t('be_renderHtmlPreview.networkBlocked'))}</span>${scripts}</header>
${joined && `<p title="${joined}">${escapeHtml(t('be_renderHtmlPreview.warningsPrefix'))}${joined}</p>`}
<iframe data-render-html-frame sandbox="" title="${name}"></iframe>
<script>{
  const documents = { true: '${document(true)}', false: '${document(false)}' };
  const find = (part) => document.querySelector('[data-render-html-' + part + ']');
  const text = (encoded) => new TextDecoder().decode(Uint8Array.from(atob(encoded), (byte) => byte.charCodeAt(0)));
  const render = (scriptsAllowed) => {
    find('frame').setAttribute('sandbox', scriptsAllowed ? 'allow-scripts' : '');
    find('frame').srcdoc = text(documents[scriptsAllowed]);
    document.body.dataset.scriptEnabled = scriptsAllowed;
    if (!find('script-toggle')) return;
    find('script-toggle').checked = scriptsAllowed;
    find('script-state').textContent = scriptsAllowed ? ${inScript(on)} : ${inScript(off)};
  };
  find('script-toggle')?.addEventListener('change', (event) => render(event.target.checked));
  render(${allowScripts});
}</script></body></html>`;
}

const STYLE = `<style>
html,body{height:100%}
body{display:flex;flex-direction:column;font-size:.8125rem;line-height:1.25rem}
header{display:flex;flex:none;align-items:center;gap:.5rem;min-height:48px;padding:0 .75rem;border-bottom:1px solid hsl(var(--border))}
h1{flex:1;min-width:0;overflow:hidden;margin:0;font-size:.875rem;font-weight:600;text-overflow:ellipsis;white-space:nowrap}
.pill,label{flex:none;padding:.125rem .625rem;border:1px solid hsl(var(--border));border-radius:999px;color:hsl(var(--muted-foreground));white-space:nowrap}
label{display:flex;align-items:center;gap:.375rem;color:inherit;cursor:pointer}
label:focus-within{outline:2px solid hsl(var(--focus-ring));outline-offset:1px}
input{margin:0;accent-color:hsl(var(--primary))}
[data-render-html-script-state]{min-width:1.75rem;color:hsl(var(--muted-foreground))}
p{flex:none;overflow:hidden;margin:0;padding:.25rem .75rem;background:hsl(var(--muted));color:hsl(var(--muted-foreground));text-overflow:ellipsis;white-space:nowrap}
iframe{flex:1;min-height:0;width:100%;border:0;background:hsl(var(--background))}
</style>`;

const policy = (content: string): string =>
  `<meta http-equiv="Content-Security-Policy" content="${escapeHtml(content)}">`;

/**
 * Base64 has no quote, backslash or angle bracket, so a document can end neither the string
 * literal nor the script around it. Buffer.from writes UTF-8, which the page's TextDecoder reads
 * back.
 */
const base64 = (text: string): string => Buffer.from(text).toString('base64');

// In a script a text could otherwise end the script.
const inScript = (text: string): string => JSON.stringify(text).replaceAll('<', '\\u003c');

const ENTITIES: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;', "'": '&#39;' };
/**
 * One pass replaces each character once, so the ampersand of a new entity is not escaped again.
 * The class matches exactly the five keys of ENTITIES; a character added to the class alone would
 * be replaced by undefined.
 */
const escapeHtml = (text: string): string => text.replace(/[&<>"']/g, (character) => ENTITIES[character]!);

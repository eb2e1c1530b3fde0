// The browser fetches the application's own documents from here. Any local program can read them too, so nothing but
// static files is served, and what a page may do depends on its window, never on its address.
import { readFile } from 'node:fs/promises';
import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import path from 'node:path';
import { crc32, deflateSync } from 'node:zlib';
import { DOCUMENT_HOST } from './origins.ts';

export interface DocumentServer {
  readonly port: number;
  close(): void;
}

interface DocumentOptions {
  /** The folder of pages, scripts, styles and fonts. */
  root: string;
  name: string;
  version: string;
  icon?: string;
}

const TYPES: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.mjs': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.webp': 'image/webp',
  '.woff2': 'font/woff2',
  '.woff': 'font/woff',
  '.wasm': 'application/wasm',
  '.mp3': 'audio/mpeg',
  '.wav': 'audio/wav',
};

// The guests get a permission only if the app itself may hand it on, to any origin.
const HANDED_ON = [
  'cross-origin-isolated',
  'controlled-frame',
  'window-management',
  'sync-xhr',
  'camera',
  'microphone',
  'geolocation',
  'fullscreen',
  'clipboard-read',
  'clipboard-write',
  'display-capture',
  'idle-detection',
];

export async function serveDocuments(options: DocumentOptions): Promise<DocumentServer> {
  const own: Record<string, () => Promise<[type: string, body: string | Buffer]>> = {
    '/.well-known/manifest.webmanifest': async () => ['application/manifest+json', JSON.stringify(manifest(options))],
    '/__qor/icon.png': async () => ['image/png', options.icon ? await readFile(options.icon) : plainIcon()],
  };
  const server = createServer((request, response) => {
    const url = URL.parse(request.url ?? '/', `http://${DOCUMENT_HOST}`); // "//" is no address, and any site can ask for it
    // Another Host means a page of the web that found the port: it must not read our files by its own name.
    if (!url || request.method !== 'GET' || request.headers.host?.split(':')[0] !== DOCUMENT_HOST)
      return answer(response, 403);
    const work =
      url.pathname === '/blank'
        ? blankPage(url.searchParams.get('background'))
        : (own[url.pathname]?.() ?? file(options.root, url.pathname));
    work.then(
      ([type, body]) => answer(response, 200, type, body),
      () => answer(response, 404),
    );
  });
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject).listen(0, '127.0.0.1', resolve);
  });
  server.unref();
  return {
    port: (server.address() as AddressInfo).port,
    close: () => {
      server.close();
      server.closeAllConnections();
    },
  };
}

function answer(response: ServerResponse, status: number, type = 'text/plain', body: string | Buffer = ''): void {
  response.writeHead(status, {
    'content-type': type,
    'cache-control': 'no-store',
    'x-content-type-options': 'nosniff',
    'cross-origin-resource-policy': 'same-origin',
  });
  response.end(body);
}

async function file(root: string, pathname: string): Promise<[string, Buffer]> {
  const full = path.join(root, decodeURIComponent(pathname));
  const inside = path.relative(root, full);
  if (!inside || inside.startsWith('..') || path.isAbsolute(inside)) throw new Error('outside of the documents');
  return [TYPES[path.extname(full)] ?? 'application/octet-stream', await readFile(full)];
}

// A window opens on this page, so that it shows the theme's background from its first frame.
async function blankPage(background: string | null): Promise<[string, string]> {
  const color = /^#[0-9a-f]{3,8}$/i.test(background ?? '') ? background : 'Canvas';
  return [
    'text/html; charset=utf-8',
    `<!doctype html><meta name="color-scheme" content="light dark"><style>html{background:${color}}</style>`,
  ];
}

function manifest({ name, version }: DocumentOptions): object {
  return {
    name,
    short_name: name,
    version,
    id: '/',
    start_url: '/',
    scope: '/',
    display: 'standalone',
    display_override: ['unframed'],
    isolated_storage: true,
    icons: [{ src: '/__qor/icon.png', sizes: '256x256', type: 'image/png', purpose: 'any' }],
    permissions_policy: Object.fromEntries(HANDED_ON.map((permission) => [permission, ['*']])),
  };
}

// The browser installs no app without an icon of this size.
function plainIcon(side = 256): Buffer {
  const chunk = (type: string, data: Buffer) => {
    const body = Buffer.concat([Buffer.from(type), data]);
    const length = Buffer.alloc(4);
    const check = Buffer.alloc(4);
    length.writeUInt32BE(data.length);
    check.writeUInt32BE(crc32(body));
    return Buffer.concat([length, body, check]);
  };
  const header = Buffer.from([0, 0, side >> 8, side & 255, 0, 0, side >> 8, side & 255, 8, 0, 0, 0, 0]); // 8 bit grey
  const pixels = deflateSync(Buffer.alloc((side + 1) * side, 90).map((grey, at) => (at % (side + 1) ? grey : 0)));
  const signature = Buffer.from('89504e470d0a1a0a', 'hex');
  return Buffer.concat([signature, chunk('IHDR', header), chunk('IDAT', pixels), chunk('IEND', Buffer.alloc(0))]);
}

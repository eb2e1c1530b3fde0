import tailwind from '@tailwindcss/vite';
import react from '@vitejs/plugin-react';
import { existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { defineConfig } from 'vite';

const pages = join(import.meta.dirname, 'src/ui');

// Every folder of src/ui that holds a page document becomes a page of the program: dist/pages/FOLDER/index.html.
const documents = readdirSync(pages)
  .map((folder) => join(pages, folder, 'index.html'))
  .filter((document) => existsSync(document));

export default defineConfig({
  root: pages,
  base: './',
  publicDir: false,
  plugins: [react(), tailwind()],
  build: {
    outDir: join(import.meta.dirname, 'dist/pages'),
    emptyOutDir: true,
    target: 'chrome140',
    assetsInlineLimit: 0, // the pages' policy loads no font from a data: address
    modulePreload: { polyfill: false },
    chunkSizeWarningLimit: 1500,
    rolldownOptions: { input: documents },
  },
});

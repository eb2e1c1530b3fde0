import tailwind from '@tailwindcss/vite';
import react from '@vitejs/plugin-react';
import { join } from 'node:path';
import { defineConfig } from 'vite';

export default defineConfig({
  root: join(import.meta.dirname, 'src/ui'),
  base: './',
  publicDir: false,
  plugins: [react(), tailwind()],
  build: {
    outDir: join(import.meta.dirname, 'dist/pages'),
    target: 'chrome140',
    assetsInlineLimit: 0, // the pages' policy loads no font from a data: address
    modulePreload: { polyfill: false },
    chunkSizeWarningLimit: 1500,
  },
});

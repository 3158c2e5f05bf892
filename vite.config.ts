import react from '@vitejs/plugin-react';
import { defineConfig } from 'vite';

/** The local workspace server that `npm run dev` talks to. */
const server = `http://127.0.0.1:${process.env.PORT ?? 5024}`;

export default defineConfig({
  plugins: [react()],
  build: { outDir: 'dist/client', target: 'es2023', sourcemap: true, chunkSizeWarningLimit: 800 },
  server: {
    port: 3024,
    strictPort: true,
    proxy: Object.fromEntries(
      ['/api', '/auth/v1', '/auth/ensure-membership', '/rest', '/storage', '/functions', '/realtime', '/health'].map(
        (path) => [path, { target: server, ws: path === '/realtime' }],
      ),
    ),
  },
});

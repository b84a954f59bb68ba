import tailwindcss from '@tailwindcss/vite'
import react from '@vitejs/plugin-react'
import { defineConfig } from 'vite'

export default defineConfig({
  plugins: [react(), tailwindcss()],
  build: { outDir: 'dist', chunkSizeWarningLimit: 2000 },
  server: {
    port: 5173,
    strictPort: true,
    // `npm run dev` keeps its data there: every page of this computer could fetch the launch token.
    fs: { deny: ['**/.cache/**', '**/.git/**', '.env*', '*.{crt,pem}'] },
  },
})

import tailwindcss from '@tailwindcss/vite'
import react from '@vitejs/plugin-react'
import { defineConfig, type Plugin, type Rolldown } from 'vite'

/** What every start loads, in this order: the styles, the start screen, the frame with all that is entered in it. */
const STAGES = {
  entry: ['/src/entry.ts'],
  start: ['/src/main.tsx'],
  contents: ['/src/components/frame/Contents.tsx', '/src/registries/all.ts'],
}

/** By itself the bundler gives each module that a later view shares a file: some 140 requests at every start. */
function stageOf(id: string, context: Rolldown.ChunkingContext): string | undefined {
  const above = new Set([id])
  for (const module of above)
    for (const importer of context.getModuleInfo(module)?.importers ?? []) above.add(importer)
  const isAbove = (root: string) => above.values().some((module) => module.endsWith(root))
  return Object.entries(STAGES).find(([, roots]) => roots.some(isAbove))?.[0]
}

/** The page names its later stages itself: the engine reads and compiles them ahead. */
const announceStages: Plugin = {
  name: 'announce-stages',
  transformIndexHtml: (_, { bundle = {} }) =>
    Object.keys(bundle)
      .filter((file) => /^assets\/(start|contents)-/.test(file))
      .map((file) => ({
        tag: 'link',
        injectTo: 'head',
        attrs: {
          ...(file.endsWith('.css') ? { rel: 'preload', as: 'style' } : { rel: 'modulepreload' }),
          crossorigin: true,
          href: `/${file}`,
        },
      })),
}

export default defineConfig({
  plugins: [react(), tailwindcss(), announceStages],
  // So a worker can load parts of itself later, as the page does.
  worker: { format: 'es' },
  build: {
    outDir: 'dist',
    // For older engines `:dir(rtl)` would become a list of languages, which knows nothing of a text's own direction.
    cssTarget: ['chrome123', 'firefox120', 'safari17.5'],
    chunkSizeWarningLimit: 2000,
    rolldownOptions: {
      output: {
        codeSplitting: {
          includeDependenciesRecursively: false,
          groups: [{ name: stageOf, debugName: 'stages' }],
        },
      },
    },
  },
  server: {
    port: 5173,
    strictPort: true,
    // `npm run dev` keeps its data there: every page of this computer could fetch the launch token.
    fs: { deny: ['**/.cache/**', '**/.git/**', '.env*', '*.{crt,pem}'] },
  },
})

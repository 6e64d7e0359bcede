import { createReadStream } from 'node:fs'
import { cp } from 'node:fs/promises'
import { join } from 'node:path'
import { defaultClientConditions, type Plugin } from 'vite'
import { ROOT } from './root'

const FOLDER = 'voice-wasm'
const SOURCE = join(ROOT, 'node_modules/onnxruntime-web/dist')

/** The two speech engines use a build each. Only the first can load Parakeet's preprocessor. */
const FILES = {
  'ort-wasm-simd-threaded.jsep.mjs': 'text/javascript',
  'ort-wasm-simd-threaded.jsep.wasm': 'application/wasm',
  'ort-wasm-simd-threaded.asyncify.mjs': 'text/javascript',
  'ort-wasm-simd-threaded.asyncify.wasm': 'application/wasm',
}

/** Puts the speech engines' web assembly beside the page. */
export const speechRuntime: Plugin = {
  name: 'speech-runtime',
  config: () => ({
    resolve: {
      conditions: ['onnxruntime-web-use-extern-wasm', ...defaultClientConditions],
    },
    // The dev server doesn't look into workers, and would reload the page at the first dictation.
    optimizeDeps: { include: ['@huggingface/transformers', 'parakeet.js', 'onnxruntime-web'] },
  }),
  configureServer({ middlewares }) {
    for (const [name, type] of Object.entries(FILES)) {
      middlewares.use(`/${FOLDER}/${name}`, (_request, response) => {
        createReadStream(join(SOURCE, name)).pipe(response.setHeader('content-type', type))
      })
    }
  },
  async writeBundle({ dir = '' }) {
    for (const name of Object.keys(FILES)) await cp(join(SOURCE, name), join(dir, FOLDER, name))
  },
}

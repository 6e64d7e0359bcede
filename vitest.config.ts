import { fileURLToPath } from 'node:url'
import { defineConfig } from 'vitest/config'

const electron = fileURLToPath(new URL('./shell/electron.ts', import.meta.url))

export default defineConfig({
  resolve: { alias: { electron } },
  test: {
    silent: 'passed-only',
    expect: { poll: { timeout: 20_000 } },
    projects: [
      {
        extends: true,
        test: {
          name: 'unit',
          include: ['{bin,main,bridge,ui,shared,locales,resources,shell,dev}/**/*.test.{ts,tsx}'],
          globalSetup: ['test/agent-resources.ts'],
          setupFiles: ['test/outlived.ts'],
          testTimeout: 60_000,
        },
      },
      {
        extends: true,
        test: {
          name: 'e2e',
          include: ['test/e2e/**/*.test.ts'],
          globalSetup: ['test/e2e/build.ts'],
          // After the unit tests: windows need the machine for themselves.
          sequence: { groupOrder: 1 },
          testTimeout: 60_000,
          hookTimeout: 60_000,
          maxWorkers: 3,
        },
      },
    ],
  },
})

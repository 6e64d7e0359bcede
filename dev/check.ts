import { spawn } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { JsonTestResults } from 'vitest/reporters'
import { ROOT } from './root'

/** For all that the tests leave behind, and their results. */
const folder = mkdtempSync(join(tmpdir(), 'vell-test-'))
// Ctrl+C reaches the tools too; we tidy up after them.
process.on('SIGINT', () => {})

interface Step {
  ok: boolean
  output: string
}

/** Runs a tool of the project to its end; a quiet one is read at the end, in one piece. */
function run(tool: string, args: string[], quiet: boolean): Promise<Step> {
  return new Promise((resolve) => {
    const child = spawn(join(ROOT, 'node_modules', '.bin', tool), args, {
      cwd: ROOT,
      env: { ...process.env, TMPDIR: folder, TEMP: folder, TMP: folder },
      shell: process.platform === 'win32',
      stdio: ['ignore', quiet ? 'pipe' : 'inherit', quiet ? 'pipe' : 'inherit'],
    })
    let output = ''
    for (const stream of [child.stdout, child.stderr]) {
      stream?.setEncoding('utf8').on('data', (text: string) => {
        output += text
      })
    }
    child.once('error', (error) => resolve({ ok: false, output: String(error) }))
    child.once('close', (code) => resolve({ ok: code === 0, output }))
  })
}

/** A file that broke before its first test counts as one failure. */
function count(results: JsonTestResults): { passed: number; failed: number; skipped: number } {
  const broken = results.testResults.filter(
    ({ status, assertionResults }) =>
      status === 'failed' && !assertionResults.some((test) => test.status === 'failed'),
  )
  return {
    passed: results.numPassedTests,
    failed: results.numFailedTests + broken.length,
    skipped: results.numPendingTests + results.numTodoTests,
  }
}

const resultFile = join(folder, 'results.json')
const reporters = ['--reporter=default', '--reporter=json', `--outputFile.json=${resultFile}`]

const canTest = process.platform !== 'win32'
const [tests, lint, types] = await Promise.all([
  canTest ? run('vitest', ['run', ...reporters, ...process.argv.slice(2)], false) : undefined,
  run('biome', ['check', '--max-diagnostics=50', '.'], true),
  run('tsc', ['--noEmit'], true),
])

for (const [name, { ok, output }] of Object.entries({ Lint: lint, Types: types })) {
  console.log(ok ? `${name}: fine` : `${name}: failed\n${output}`)
}

if (!tests) {
  console.log('The tests need Linux or macOS, and were not run.')
  rmSync(folder, { recursive: true, force: true })
  process.exit(lint.ok && types.ok ? 0 : 1)
}

let result = { passed: 0, failed: 1, skipped: 0 }
try {
  const results: JsonTestResults = JSON.parse(readFileSync(resultFile, 'utf8'))
  result = count(results)
} catch (error) {
  console.error('The tests left no results:', error)
} finally {
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
}
// Something outside the tests broke.
if (!tests.ok && result.failed === 0) result.failed = 1
const skipped = result.skipped > 0 ? `, ${result.skipped} skipped` : ''
console.log(`${result.passed} passed, ${result.failed} failed${skipped}`)
process.exit(tests.ok && lint.ok && types.ok && result.failed === 0 ? 0 : 1)

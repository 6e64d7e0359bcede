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

/** What went wrong in tests that then passed, which nothing else tells. */
function earlierFailures({ testResults }: JsonTestResults): string[] {
  return testResults
    .flatMap(({ assertionResults }) => assertionResults)
    .filter(({ status }) => status === 'passed')
    .flatMap(({ fullName, failureMessages }) =>
      (failureMessages ?? []).map((message) => `Passed when repeated: ${fullName}\n${message}`),
    )
}

const resultFile = join(folder, 'results.json')
const reporters = ['--reporter=default', '--reporter=json', `--outputFile.json=${resultFile}`]

const [tests, lint, types] = await Promise.all([
  run('vitest', ['run', ...reporters, ...process.argv.slice(2)], false),
  run('biome', ['check', '--max-diagnostics=50', '.'], true),
  run('tsc', ['--noEmit'], true),
])

for (const [name, { ok, output }] of Object.entries({ Lint: lint, Types: types })) {
  console.log(ok ? `${name}: fine` : `${name}: failed\n${output}`)
}

let result = { passed: 0, failed: 1, skipped: 0 }
try {
  const results: JsonTestResults = JSON.parse(readFileSync(resultFile, 'utf8'))
  result = count(results)
  for (const failure of earlierFailures(results)) console.log(failure)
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

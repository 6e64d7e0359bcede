import type { ChildProcess } from 'node:child_process'
import { spawn } from '../../base/spawn'

/**
 * Reads "+ID" and "-ID" of process groups. Its input ends with the application, however that
 * ends: the groups still known then get a moment to finish, are asked to end, and are killed.
 */
const GUARD = `
groups=' '
while read -r line; do
  group=\${line#?}
  case $line in
    +*) groups="$groups$group " ;;
    -*) case $groups in *" $group "*) groups="\${groups%%" $group "*} \${groups#*" $group "}" ;; esac ;;
  esac
done
for signal in TERM KILL; do
  left=
  for group in $groups; do kill -s 0 -- "-$group" && left="$left $group"; done
  [ "$left" ] || exit 0
  sleep 1
  for group in $left; do kill -s "$signal" -- "-$group"; done
done
`

let guard: ChildProcess | undefined

function startGuard(): ChildProcess {
  // In a group of its own, so that what ends the application's group leaves it alone.
  const started = spawn('/bin/sh', ['-c', GUARD], {
    cwd: '/',
    stdio: ['pipe', 'ignore', 'ignore'],
    detached: true,
  })
  const forget = () => {
    if (guard === started) guard = undefined
  }
  started.on('error', forget).on('exit', forget)
  started.stdin?.on('error', forget)
  started.unref()
  return started
}

/** Ends a process group if the application is killed. Returns a function that cancels this. */
export function guardGroup(group: number): () => void {
  guard ??= startGuard()
  const { stdin } = guard
  stdin?.write(`+${group}\n`)
  return () => stdin?.write(`-${group}\n`)
}

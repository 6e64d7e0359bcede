import { setTimeout as sleep } from 'node:timers/promises'
import type { AgentEngineKind, CliRunResult } from '../../../shared/types/agent'
import type { InstalledPackage, PackageUpdate } from '../../../shared/types/extensions'
import { homeOf } from '../../agent/find/probes'
import { runVellCli } from '../../agent/run/one-shot'
import { appLog } from '../../base/app-log'
import { isString } from '../../base/arguments'
import { changePackages } from '../package-changes'
import {
  changeQorPlugins,
  INSTALL_TIMEOUT_MS,
  listQorPackages,
  qorUpdateCandidates,
  UPDATE_ALL_TIMEOUT_MS,
  UPDATE_TIMEOUT_MS,
  updateAllQorPlugins,
  updateQorPlugin,
} from './qor-plugins'
import { findPackageUpdates } from './registry'
import { takeNote, withNote } from './unfinished-change'
import { listVellPackages, vellUpdateCandidates } from './vell-packages'

const REMOVE_TIMEOUT_MS = 30_000
/** As long as what a killed application has started may live on. */
const ORPHAN_MS = 3000

/** The agent that a request is for, and the folder that its command runs in. */
export interface PackagePlace {
  engine: AgentEngineKind
  cwd: string
}

const home = () => homeOf(process)

const changeVellPackages = (args: string[], { cwd }: PackagePlace, timeoutMs: number) =>
  runVellCli(args, cwd, timeoutMs, 'vell', { isChange: true })

/** A failure is for the user to see, never for the log: what the agent prints may hold a key. */
export const listInstalledPackages = ({ engine, cwd }: PackagePlace): Promise<InstalledPackage[]> =>
  (engine === 'qor' ? listQorPackages : listVellPackages)(cwd, home())

export async function checkPackageUpdates({ engine, cwd }: PackagePlace): Promise<PackageUpdate[]> {
  const candidates = engine === 'qor' ? qorUpdateCandidates : vellUpdateCandidates
  return findPackageUpdates(await candidates(cwd, home()))
}

const CHANGES = {
  install: (spec: string, place: PackagePlace) =>
    place.engine === 'qor'
      ? changeQorPlugins(['install', spec], place.cwd, INSTALL_TIMEOUT_MS)
      : changeVellPackages(['install', spec], place, INSTALL_TIMEOUT_MS),
  remove: (spec: string, { engine, cwd }: PackagePlace) =>
    runVellCli(['remove', spec], cwd, REMOVE_TIMEOUT_MS, engine, { isChange: true }),
  update: (spec: string, place: PackagePlace) =>
    place.engine === 'qor'
      ? updateQorPlugin(spec, place.cwd, home())
      : changeVellPackages(['update', spec], place, UPDATE_TIMEOUT_MS),
  updateAll: (_: string, place: PackagePlace) =>
    place.engine === 'qor'
      ? updateAllQorPlugins(place.cwd, home())
      : changeVellPackages(['update', '--extensions'], place, UPDATE_ALL_TIMEOUT_MS),
}

const change = (kind: keyof typeof CHANGES, spec: string, place: PackagePlace, waitMs = 0) =>
  changePackages<CliRunResult>(() =>
    withNote({ kind, spec, ...place }, async () => {
      if (waitMs > 0) await sleep(waitMs, undefined, { ref: false })
      return CHANGES[kind](spec, place)
    }),
  )

export const installPackage = (spec: string, place: PackagePlace) => change('install', spec, place)
export const removePackage = (spec: string, place: PackagePlace) => change('remove', spec, place)
export const updatePackage = (spec: string, place: PackagePlace) => change('update', spec, place)
export const updateAllPackages = (place: PackagePlace) => change('updateAll', '', place)

/**
 * Does again what a kill or a power failure broke off, since it may have left half a package. Answers
 * whether there was anything.
 */
export async function finishBrokenOffChange(waitMs = ORPHAN_MS): Promise<boolean> {
  const note = await takeNote()
  const { kind, spec, engine, cwd } = note ?? {}
  const isKnown = isString(kind) && Object.hasOwn(CHANGES, kind)
  if (!isKnown || !isString(spec) || !isString(cwd) || (engine !== 'vell' && engine !== 'qor')) {
    return false
  }
  // What the user changes meanwhile comes after it.
  const place: PackagePlace = { engine, cwd }
  const { success, output } = await change(kind as keyof typeof CHANGES, spec, place, waitMs)
  const what = `The ${kind} of ${spec || 'packages'}, broken off when the application was killed,`
  if (success) appLog.info('packages', `${what} is finished`)
  // The variant's output may be that of its plugin list.
  else appLog.warn('packages', `${what} failed again`, engine === 'qor' ? undefined : output)
  return true
}

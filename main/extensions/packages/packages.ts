import type { AgentEngineKind, CliRunResult } from '../../../shared/types/agent'
import type { InstalledPackage, PackageUpdate } from '../../../shared/types/extensions'
import { runVellCli } from '../../agent/one-shot'
import { homeOf } from '../../agent/probes'
import { appLog } from '../../base/app-log'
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
import { listVellPackages, vellUpdateCandidates } from './vell-packages'

const REMOVE_TIMEOUT_MS = 30_000

/** The agent that a request is for, and the folder that its command runs in. */
export interface PackagePlace {
  engine: AgentEngineKind
  cwd: string
}

const home = () => homeOf(process)

const changeVellPackages = (args: string[], { cwd }: PackagePlace, timeoutMs: number) =>
  runVellCli(args, cwd, timeoutMs, 'vell', { isChange: true })

/** What the agent answered last for each folder: a failure must not look as if all were gone. */
const lastListed = new Map<string, InstalledPackage[]>()

export async function listInstalledPackages({
  engine,
  cwd,
}: PackagePlace): Promise<InstalledPackage[]> {
  const place = `${engine} ${home()} ${cwd}`
  try {
    const listed = await (engine === 'qor' ? listQorPackages : listVellPackages)(cwd, home())
    lastListed.set(place, listed)
    return listed
  } catch (error) {
    appLog.warn('packages', 'Could not list the installed packages', error)
    return lastListed.get(place) ?? []
  }
}

export async function checkPackageUpdates({ engine, cwd }: PackagePlace): Promise<PackageUpdate[]> {
  const candidates = engine === 'qor' ? qorUpdateCandidates : vellUpdateCandidates
  return findPackageUpdates(await candidates(cwd, home()))
}

export const installPackage = (spec: string, place: PackagePlace): Promise<CliRunResult> =>
  changePackages(() =>
    place.engine === 'qor'
      ? changeQorPlugins(['install', spec], place.cwd, INSTALL_TIMEOUT_MS)
      : changeVellPackages(['install', spec], place, INSTALL_TIMEOUT_MS),
  )

export const removePackage = (spec: string, { engine, cwd }: PackagePlace): Promise<CliRunResult> =>
  changePackages(() =>
    runVellCli(['remove', spec], cwd, REMOVE_TIMEOUT_MS, engine, { isChange: true }),
  )

export const updatePackage = (spec: string, place: PackagePlace): Promise<CliRunResult> =>
  changePackages(() =>
    place.engine === 'qor'
      ? updateQorPlugin(spec, place.cwd, home())
      : changeVellPackages(['update', spec], place, UPDATE_TIMEOUT_MS),
  )

export const updateAllPackages = (place: PackagePlace): Promise<CliRunResult> =>
  changePackages(() =>
    place.engine === 'qor'
      ? updateAllQorPlugins(place.cwd, home())
      : changeVellPackages(['update', '--extensions'], place, UPDATE_ALL_TIMEOUT_MS),
  )

/*
 * Defines the folder layout of installed agents in one place, for searching and installing alike.
 * A script's full path is built up in steps: install root, `releases`, version, then the package's
 * script.
 */
import { join } from 'node:path'
import { getGuiDataPath } from '../base/data-dir'

export const VELL_AGENT_PACKAGE_NAME = '@brannock/vell-coding-agent'
/**
 * Kept as separate parts so that searches can join them by the probed platform's rules; the scoped
 * package name gives two folders.
 */
export const VELL_CLI_PARTS = [
  'node_modules',
  ...VELL_AGENT_PACKAGE_NAME.split('/'),
  'dist',
  'cli.js',
]
/** The agent's script below a folder that packages are installed into. */
export const VELL_CLI_REL = join(...VELL_CLI_PARTS)

const VELL_AGENT_INSTALL_DIR_NAME = 'vell-agent'
export const VELL_AGENT_RELEASES_DIR_NAME = 'releases'
/** The name of an installed release's folder. */
export const APP_RELEASE_PATTERN = /^\d+\.\d+\.\d+(-[A-Za-z0-9.-]+)?$/

export const vellInstallRoot = (): string => getGuiDataPath(VELL_AGENT_INSTALL_DIR_NAME)
export const vellReleasesRoot = (installRoot: string): string =>
  join(installRoot, VELL_AGENT_RELEASES_DIR_NAME)
export const vellReleaseDir = (installRoot: string, version: string): string =>
  join(vellReleasesRoot(installRoot), version)
export const vellInstalledCliPath = (installRoot: string, version: string): string =>
  join(vellReleaseDir(installRoot, version), VELL_CLI_REL)

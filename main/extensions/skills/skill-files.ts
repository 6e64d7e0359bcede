import { open, readdir, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { cutText } from '../../../shared/text/cut-text'
import type { AgentEngineKind } from '../../../shared/types/agent'
import type { SkillInfo } from '../../../shared/types/extensions'
import { homeOf } from '../../agent/find/probes'
import { mapWithConcurrency } from '../../base/map-with-concurrency'

const SKILL_FILE = 'SKILL.md'
const READ_CONCURRENCY = 16
/** Room for any front matter; the rest of a skill is read by who asks for it. */
const HEAD_BYTES = 64 * 1024
/** All of them go to the page, and are searched at each key; a project can bring thousands. */
const MAX_DESCRIPTION_LENGTH = 1000

type Source = SkillInfo['source']

interface SkillScanPlan {
  dirs: [folder: string, source: Source][]
  recursive: boolean
  /** A Markdown file beside the skills' folders is a skill too. */
  rootMdFiles: boolean
}

const agentsSkillsDir = (root: string) => join(root, '.agents', 'skills')

function skillScanPlan(cwd: string, engine: AgentEngineKind, home: string): SkillScanPlan {
  const shared: SkillScanPlan['dirs'] = [
    [agentsSkillsDir(cwd), 'project'],
    [agentsSkillsDir(home), 'global'],
  ]
  if (engine === 'qor') {
    return {
      dirs: [
        [join(cwd, '.qor', 'skills'), 'project'],
        [join(home, '.qor', 'agent', 'skills'), 'global'],
        [join(cwd, '.claude', 'skills'), 'project'],
        [join(home, '.claude', 'skills'), 'global'],
        ...shared,
      ],
      recursive: false,
      rootMdFiles: false,
    }
  }
  return {
    dirs: [
      [join(cwd, '.vell', 'skills'), 'project'],
      [join(home, '.vell', 'agent', 'skills'), 'global'],
      ...shared,
    ],
    recursive: true,
    rootMdFiles: true,
  }
}

/** The skill files below a folder, in the order of its entries. Links are passed over. */
async function skillFilesIn(folder: string, plan: SkillScanPlan): Promise<string[]> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => [])
  const files: string[] = []
  for (const entry of entries) {
    const path = join(folder, entry.name)
    if (entry.isFile()) {
      const isLoose = entry.name.endsWith('.md') && entry.name !== SKILL_FILE
      if (plan.rootMdFiles && isLoose) files.push(path)
    } else if (entry.isDirectory()) {
      const inside = await readdir(path).catch((): string[] => [])
      if (inside.includes(SKILL_FILE)) files.push(join(path, SKILL_FILE))
      if (plan.recursive) files.push(...(await skillFilesIn(path, plan)))
    }
  }
  return files
}

/** A few literal lines, no YAML: quotes belong to the value. */
export function parseSkillFrontmatter(text: string): { name: string; description: string } | null {
  const frontMatter = /^\uFEFF?---\r?\n([\s\S]*?)\r?\n---/.exec(text)?.[1]
  const read = (key: string) =>
    new RegExp(`^${key}:\\s*(.+)$`, 'm').exec(frontMatter ?? '')?.[1]?.trim()
  const name = read('name')
  const description = read('description')
  return name && description
    ? { name, description: cutText(description, MAX_DESCRIPTION_LENGTH) }
    : null
}

async function readHead(path: string): Promise<string> {
  // A project may hold a pipe under this name, or a link to one: reading it never ends.
  if (!(await stat(path)).isFile()) return ''
  const file = await open(path)
  try {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(HEAD_BYTES), 0, HEAD_BYTES, 0)
    return buffer.toString('utf8', 0, bytesRead)
  } finally {
    await file.close()
  }
}

async function readSkill(path: string, source: Source): Promise<SkillInfo | null> {
  const found = parseSkillFrontmatter(await readHead(path).catch(() => ''))
  return found && { ...found, path, source, enabled: true }
}

/** The skills that an engine finds as files for a folder; of two with one name the first counts. */
export async function listSkills(
  cwd: string,
  engine: AgentEngineKind,
  home = homeOf(process),
): Promise<SkillInfo[]> {
  const plan = skillScanPlan(cwd, engine, home)
  const byName = new Map<string, SkillInfo>()
  for (const [folder, source] of plan.dirs) {
    const files = await skillFilesIn(folder, plan)
    const read = (path: string) => readSkill(path, source)
    const skills = await mapWithConcurrency(files, READ_CONCURRENCY, read)
    for (const skill of skills) {
      if (skill && !byName.has(skill.name)) byName.set(skill.name, skill)
    }
  }
  return [...byName.values()]
}

/*
 * Lists what the agent has loaded: extensions, skills, MCP servers, prompt templates and skill
 * commands. A single list of commands feeds three of these sections, split by source, while skills
 * and servers arrive as lists of their own. Long lists are cut, but the count in a section's
 * heading is taken from the full list.
 */
import { BookOpen, Check, FileText, Plug, Puzzle } from 'lucide-react'
import type { ReactNode } from 'react'
import type { AgentCommand } from '../../../shared/types/extensions'
import { invocationToken } from '../../commands/catalogue'
import { shownLine } from '../../controls/shown-line'
import { StatusDot } from '../../controls/status-dot'
import { useTranslation } from '../../i18n'
import { StatusSection } from './status-section'
import type { LoadedExtensions } from './use-loaded-extensions'

/**
 * The caps limit the rows that are drawn, and MoreItems states the rest: 13 extensions give 10
 * rows and a remainder of 3.
 */
const MAX_EXTENSIONS = 10
const MAX_SKILLS = 8
const MAX_COMMANDS = 6
const MAX_MCP_SERVERS = 200

/** What the agent has loaded. */
export function ExtensionSections({ commands, skills, mcpServers }: LoadedExtensions) {
  const { t } = useTranslation()
  // Matches the source exactly, so a command from elsewhere, or without a source, appears in none
  // of the sections.
  const from = (origin: string) => commands.filter(({ source }) => source === origin)
  const extensions = from('extension')
  // Sections for extensions and skills vanish when empty, but the one for MCP servers stays and
  // says that there are none, with its count of 0 passed as undefined. Skills are keyed by path,
  // since two of them may share a name. Servers are keyed by source and name together, so the same
  // name can stand in two scopes without a clash of keys.
  return (
    <>
      {extensions.length > 0 && (
        <StatusSection
          title={t('status.extensionsSection.title')}
          icon={<Plug />}
          count={extensions.length}
        >
          {extensions.slice(0, MAX_EXTENSIONS).map(({ name, description }) => (
            <div key={name} className="status-item">
              <Check className="status-item-check" />
              <span>/{shownLine(name)}</span>
              {description && (
                <span className="truncate muted" title={description}>
                  {shownLine(description)}
                </span>
              )}
            </div>
          ))}
          <MoreItems count={extensions.length - MAX_EXTENSIONS} />
        </StatusSection>
      )}
      {skills.length > 0 && (
        <StatusSection title={t('common.skills')} icon={<Puzzle />} count={skills.length}>
          {skills.slice(0, MAX_SKILLS).map(({ name, path, source }) => (
            <div key={path} className="status-item">
              <Puzzle />
              <span className="truncate">{shownLine(name)}</span>
              <ScopeBadge scope={source} />
            </div>
          ))}
          <MoreItems count={skills.length - MAX_SKILLS} />
        </StatusSection>
      )}
      <StatusSection
        title={t('status.mcpSection.title')}
        icon={<Plug />}
        count={mcpServers.length || undefined}
      >
        {mcpServers.length === 0 && <p className="muted">{t('status.noMcpServers')}</p>}
        {mcpServers.slice(0, MAX_MCP_SERVERS).map(({ name, command, args, source }) => (
          <div key={`${source} ${name}`} className="status-item">
            <StatusDot tone="success" />
            <span className="status-server">
              <span className="truncate">{shownLine(name)}</span>
              <span className="truncate muted mono">{shownLine([command, ...args].join(' '))}</span>
            </span>
            <ScopeBadge scope={source} />
          </div>
        ))}
        <MoreItems count={mcpServers.length - MAX_MCP_SERVERS} />
      </StatusSection>
      <CommandSection
        title={t('status.promptTemplatesSection.title')}
        icon={<FileText />}
        commands={from('prompt')}
      />
      <CommandSection
        title={t('status.skillCommandsSection.title')}
        icon={<BookOpen />}
        commands={from('skill')}
      />
    </>
  )
}

/**
 * Shared by prompt templates and skill commands. It draws no row for the remainder, so past the
 * cap the count in the heading is what tells the full number.
 */
function CommandSection({
  title,
  icon,
  commands,
}: {
  title: string
  icon: ReactNode
  commands: AgentCommand[]
}) {
  if (commands.length === 0) return null
  // Both callers have already filtered by source, so the empty default serves the type and isn't
  // reached through them. invocationToken uses the source to work out the text that is shown for
  // the command.
  return (
    <StatusSection title={title} icon={icon} count={commands.length}>
      {commands.slice(0, MAX_COMMANDS).map(({ name, source = '' }) => (
        <div key={name} className="truncate mono">
          {shownLine(invocationToken(name, source))}
        </div>
      ))}
    </StatusSection>
  )
}

/**
 * Callers pass the length minus the cap without checking it, so zero and negative counts must draw
 * nothing: 7 skills with a cap of 8 give -1.
 */
function MoreItems({ count }: { count: number }) {
  const { t } = useTranslation()
  return count > 0 ? <p className="muted">{t('common.moreCount', { count })}</p> : null
}

/**
 * Project and package share one colour, and global has the other. The text key is built from the
 * scope, so a new scope needs an entry under status.scope too.
 */
function ScopeBadge({ scope }: { scope: 'global' | 'project' | 'package' }) {
  const { t } = useTranslation()
  return (
    <span className={`badge ${scope === 'global' ? 'info' : 'success'}`}>
      {t(`status.scope.${scope}`)}
    </span>
  )
}

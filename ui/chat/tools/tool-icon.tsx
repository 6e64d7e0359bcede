import {
  FilePen,
  FilePlus,
  FileText,
  FolderTree,
  Globe,
  type LucideIcon,
  Search,
  Terminal,
  Wrench,
} from 'lucide-react'
import { type ToolKind, toolKind } from '../model/tool-vocabulary'

const ICONS: Record<ToolKind, LucideIcon> = {
  run: Terminal,
  search: Search,
  fetch: Globe,
  edit: FilePen,
  write: FilePlus,
  list: FolderTree,
  read: FileText,
}

export function toolCallIconFor(toolName: string): LucideIcon {
  const kind = toolKind(toolName)
  return kind ? ICONS[kind] : Wrench
}

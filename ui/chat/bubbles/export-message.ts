import type { ChatMessage } from '../../model/messages/types'

type Exported = Pick<ChatMessage, 'role' | 'timestamp'>

export function exportFileName({ role, timestamp }: Exported): string {
  const time = new Date(timestamp || Date.now())
  const two = (value: number) => String(value).padStart(2, '0')
  const date = [time.getFullYear(), two(time.getMonth() + 1), two(time.getDate())].join('-')
  const clock = [time.getHours(), time.getMinutes(), time.getSeconds()].map(two).join('-')
  return `vell-${role === 'assistant' ? 'desktop' : role}-${date}T${clock}.md`
}

export function exportMessage(message: ChatMessage): void {
  const url = URL.createObjectURL(new Blob([message.content], { type: 'text/markdown' }))
  const link = document.createElement('a')
  link.href = url
  link.download = exportFileName(message)
  link.click()
  // The download still reads it for a moment.
  setTimeout(() => URL.revokeObjectURL(url), 60_000)
}

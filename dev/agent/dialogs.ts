/*
 * Lets extensions put questions to the user over the frame protocol. Each question goes out under
 * a fresh id and waits in a map until an answer with that id is received or the run's signal
 * aborts. Notices and status texts take the same way out, but nothing waits for them.
 */
import { randomUUID } from 'node:crypto'
import type { AgentUi } from '../../resources/agent-extensions/src/interface'
import type { Frame } from './wire'

/** Asks the user through the application and waits for the answer. */
export class Dialogs {
  private readonly waiting = new Map<string, (answer: Frame | null) => void>()

  constructor(private readonly send: (frame: Frame) => void) {}

  /** The answer to a question; one that nothing waits for any more is dropped. */
  receive(answer: Frame): void {
    this.waiting.get(String(answer.id))?.(answer)
  }

  /** The questions of one run: they are withdrawn when it is stopped. */
  during(signal: AbortSignal): AgentUi {
    const text = async (method: string, fields: object) => {
      // A withdrawn question, an answer without text and an empty text all become undefined.
      const value = (await this.ask(method, fields, signal))?.value
      return typeof value === 'string' && value ? value : undefined
    }
    return {
      // Only an explicit `true` is a yes; a withdrawn question counts as a no.
      confirm: async (title, message) =>
        (await this.ask('confirm', { title, message }, signal))?.confirmed === true,
      select: (title, options) => text('select', { title, options }),
      input: (title, placeholder) => text('input', { title, placeholder }),
      editor: (title, prefill) => text('editor', { title, prefill }),
      notify: (message, notifyType = 'info') => this.tell('notify', { message, notifyType }),
      setStatus: (statusKey, statusText) => this.tell('setStatus', { statusKey, statusText }),
    }
  }

  private tell(method: string, fields: object): string {
    const id = randomUUID()
    this.send({ type: 'extension_ui_request', id, method, ...fields })
    return id
  }

  private ask(method: string, fields: object, signal: AbortSignal): Promise<Frame | null> {
    // A signal that has already aborted fires no further event, so a question asked now could
    // never be withdrawn.
    signal.throwIfAborted()
    return new Promise((resolve) => {
      const id = this.tell(method, fields)
      // Both ways to an end pass through here, so neither the entry nor the listener outlives the
      // question. A later answer finds no entry and has no effect.
      const settle = (answer: Frame | null) => {
        this.waiting.delete(id)
        signal.removeEventListener('abort', withdraw)
        resolve(answer)
      }
      const withdraw = () => {
        this.tell('cancel', { targetId: id })
        settle(null)
      }
      this.waiting.set(id, settle)
      signal.addEventListener('abort', withdraw, { once: true })
    })
  }
}

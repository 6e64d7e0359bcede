import type { Dialogs } from '../messages'
import { make, openFrame } from './dialog-frame'
import { dialogText } from './dialog-texts'

type Box = Dialogs['message']

export function showMessageBox({ options }: Pick<Box, 'options'>): Promise<Box['answer']> {
  const buttons = options.buttons?.length ? options.buttons : [dialogText('ok')]
  const cancelId = options.cancelId ?? cancelIdOf(buttons)
  return new Promise((resolve) => {
    const checkbox = make('input', { type: 'checkbox', checked: options.checkboxChecked ?? false })
    const answer = (response: number) => {
      close()
      resolve({ response, checkboxChecked: checkbox.checked })
    }
    const close = openFrame(
      options.title || options.message,
      () => answer(cancelId),
      make('p', {}, options.message),
      ...(options.detail ? [make('p', {}, options.detail)] : []),
      ...(options.checkboxLabel ? [make('label', {}, checkbox, ` ${options.checkboxLabel}`)] : []),
      make(
        'footer',
        {},
        ...buttons.map((text, index) =>
          make('button', {
            textContent: text,
            className: index === (options.defaultId ?? 0) ? 'default' : '',
            autofocus: index === (options.defaultId ?? 0),
            onclick: () => answer(index),
          }),
        ),
      ),
    )
  })
}

export async function askToReplace({
  options: { name, path },
}: Pick<Dialogs['replace'], 'options'>): Promise<boolean> {
  const { response } = await showMessageBox({
    options: {
      message: dialogText('replaceQuestion').replace('{{name}}', () => name),
      detail: path,
      buttons: [dialogText('replace'), dialogText('cancel')],
      defaultId: 1,
      cancelId: 1,
    },
  })
  return response === 0
}

/** Escape means the button that says so, else the first. */
function cancelIdOf(buttons: string[]): number {
  return Math.max(
    0,
    buttons.findIndex((text) => /^(cancel|no)$/i.test(text)),
  )
}

import type { MenuItemConstructorOptions } from 'electron'
import { parseAccelerator } from './accelerator'
import { runRole, standardAccelerator } from './menu-roles'
import type { Accelerator } from './messages'

type Click = NonNullable<MenuItemConstructorOptions['click']>

export class MenuItem {
  readonly label: string
  readonly type: NonNullable<MenuItemConstructorOptions['type']>
  readonly role: MenuItemConstructorOptions['role']
  readonly id: string | undefined
  readonly accelerator: string | null
  readonly submenu: Menu | undefined
  enabled: boolean
  visible: boolean
  checked: boolean
  private readonly onClick: Click | undefined

  constructor(options: MenuItemConstructorOptions) {
    const { submenu, role } = options
    this.label = options.label ?? role ?? ''
    this.type = options.type ?? (submenu ? 'submenu' : 'normal')
    this.role = role
    this.id = options.id
    this.accelerator = options.accelerator ?? standardAccelerator(role) ?? null
    this.submenu = Array.isArray(submenu) ? Menu.buildFromTemplate(submenu) : (submenu as never)
    this.enabled = options.enabled ?? true
    this.visible = options.visible ?? true
    this.checked = options.checked ?? false
    this.onClick = options.click
  }

  click = (): void => {
    if (!this.enabled) return
    if (this.role) runRole(this.role)
    else this.onClick?.(this as never, undefined, {} as never)
  }
}

let applicationMenu: Menu | null = null
let onChange = () => {}

export class Menu {
  readonly items: MenuItem[] = []

  static buildFromTemplate(template: (MenuItemConstructorOptions | MenuItem)[]): Menu {
    const menu = new Menu()
    for (const item of template) menu.append(item instanceof MenuItem ? item : new MenuItem(item))
    return menu
  }

  static setApplicationMenu(menu: Menu | null): void {
    applicationMenu = menu
    onChange()
  }

  append(item: MenuItem): void {
    this.items.push(item)
  }
}

const allItems = (menu: Menu): MenuItem[] =>
  menu.items.flatMap((item) => [item, ...(item.submenu ? allItems(item.submenu) : [])])

const menuItems = (): MenuItem[] => (applicationMenu ? allItems(applicationMenu) : [])

/** The keys of the application's menu, in the order that `clickMenuItem` counts by. */
export const menuAccelerators = (): (Accelerator | null)[] =>
  menuItems().map(({ accelerator }) => (accelerator ? parseAccelerator(accelerator) : null))

export const clickMenuItem = (index: number): void => menuItems()[index]?.click()

export function onMenuChange(listener: () => void): void {
  onChange = listener
}

import type english from '../../locales/en'

export interface CatalogueTree {
  [name: string]: string | CatalogueTree
}

/** Plural texts are asked for by their bare name. */
type AskedName<Name extends string> = Name extends `${infer Bare}_${'one' | 'other'}` ? Bare : Name

type KeysOf<Tree> = {
  [Name in keyof Tree & string]: Tree[Name] extends string
    ? AskedName<Name>
    : `${Name}.${KeysOf<Tree[Name]>}`
}[keyof Tree & string]

export type TextKey = KeysOf<typeof english>

type PluralForms<Name extends string> = Name extends `${infer Bare}_${'one' | 'other'}`
  ? `${Bare}_${Intl.LDMLPluralRule}`
  : Name

type Translated<Tree> = {
  [Name in keyof Tree & string as PluralForms<Name>]?: Tree[Name] extends string
    ? string
    : Translated<Tree[Name]>
}

/** The English keys, with the plural forms of the language; what is missing shows in English. */
export type Translation = Translated<typeof english>

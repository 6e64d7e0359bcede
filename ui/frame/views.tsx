import type { ComponentType } from 'react'
import type { View } from '../store/views'

/** The panel of each view. Ways into a view are offered only when its panel is here. */
export const VIEWS: Partial<Record<View, ComponentType>> = {}

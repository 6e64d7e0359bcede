/** No script needs more on one letter, and the browser takes seconds to stack thousands of them. */
const STACKED_ACCENTS = /(\p{M}{16})\p{M}+/gu

export const boundAccents = (text: string): string => text.replace(STACKED_ACCENTS, '$1')

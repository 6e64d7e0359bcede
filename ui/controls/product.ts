export const PRODUCT_NAME = 'Vell-Corvane'

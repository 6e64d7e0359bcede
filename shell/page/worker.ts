export { serveSchemes } from './schemes'

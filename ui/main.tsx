import { createRoot } from 'react-dom/client'

const version = await window.vellDesktop.system.getVersion()
createRoot(document.getElementById('root')!).render(<h1>Vell-Corvane {version}</h1>)

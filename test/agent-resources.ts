import { join } from 'node:path'
import { packAgentResources } from '../dev/agent/pack'
import { ROOT } from '../dev/root'

/** The agents of the unit tests load the extensions as the application hands them over. */
export const setup = () => packAgentResources(join(ROOT, 'resources'))

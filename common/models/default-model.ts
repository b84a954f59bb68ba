/** The free model that every new installation uses. */
export const DEFAULT_AGENT_MODEL = 'stealth/crouton-alpha'

import type { Text } from '../texts.ts'

export const panels = {
  agents: { en: 'Agents', es: 'Agentes', fr: 'Agents', de: 'Agenten', 'pt-BR': 'Agentes', ar: 'الوكلاء' },
  newAgent: {
    en: 'New agent',
    es: 'Nuevo agente',
    fr: 'Nouvel agent',
    de: 'Neuer Agent',
    'pt-BR': 'Novo agente',
    ar: 'وكيل جديد',
  },
  watchAgent: {
    en: 'Watch the agent',
    es: 'Ver al agente',
    fr: 'Suivre l’agent',
    de: 'Dem Agenten zusehen',
    'pt-BR': 'Acompanhar o agente',
    ar: 'متابعة الوكيل',
  },
  watchAgents: {
    en: 'Watch the agents',
    es: 'Ver a los agentes',
    fr: 'Suivre les agents',
    de: 'Den Agenten zusehen',
    'pt-BR': 'Acompanhar os agentes',
    ar: 'متابعة الوكلاء',
  },
  browser: {
    en: 'Browser',
    es: 'Navegador',
    fr: 'Navigateur',
    de: 'Browser',
    'pt-BR': 'Navegador',
    ar: 'المتصفح',
  },
  openBrowser: {
    en: 'Open browser',
    es: 'Abrir el navegador',
    fr: 'Ouvrir le navigateur',
    de: 'Browser öffnen',
    'pt-BR': 'Abrir o navegador',
    ar: 'فتح المتصفح',
  },
  /** Before the name of an identity. */
  signInAs: {
    en: 'Sign in as',
    es: 'Iniciar sesión como',
    fr: 'Se connecter en tant que',
    de: 'Anmelden als',
    'pt-BR': 'Entrar como',
    ar: 'تسجيل الدخول باسم',
  },
  /** Before the address of a page. */
  startAt: {
    en: 'Start at',
    es: 'Empezar en',
    fr: 'Commencer sur',
    de: 'Beginnen bei',
    'pt-BR': 'Começar em',
    ar: 'البدء من',
  },
  /** The sessions that are open. */
  openSessions: {
    en: 'Open sessions',
    es: 'Sesiones abiertas',
    fr: 'Sessions ouvertes',
    de: 'Offene Sitzungen',
    'pt-BR': 'Sessões abertas',
    ar: 'الجلسات المفتوحة',
  },
} satisfies Record<string, Text>

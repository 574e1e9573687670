import type { MainView } from './navigation.ts';

/** The page of the guide for each view that needs setting up. */
const pagesOfViews: Partial<Record<MainView['type'], string>> = {
  connectors: 'connectors',
  skills: 'skills',
  plugins: 'skills',
  cron: 'schedules',
  'personal-assistant': 'assistant',
  spaces: 'assistant',
  'knowledge-bases': 'memory',
  'background-task': 'background',
};

const pagesOfSettings: Partial<Record<string, string>> = {
  models: 'models',
  'web-search': 'search-and-media',
  'voice-input': 'search-and-media',
  'im-channels': 'chat-apps',
  phone: 'phone',
  memory: 'memory',
  security: 'sandbox',
  'data-import': 'import',
  'usage-data': 'your-data',
  developer: 'developers',
};

const pagesOfConnectors: Partial<Record<string, string>> = {
  google: 'accounts',
  ms365: 'accounts',
};

/** Returns the page of the guide that explains the view, if there is one. */
export function findGuidePage(view: MainView): string | undefined {
  if (view.type === 'settings') return pagesOfSettings[view.page ?? ''] ?? 'README';
  const connector = view.type === 'connectors' && view.detail;
  return (connector && pagesOfConnectors[connector]) || pagesOfViews[view.type];
}

/** The path of the link that opens the connectors. */
export const CONNECTORS_MAIN_VIEW_PATH = 'connectors';

/** The main views that show what a key stands for. `deeplink` is the path of the view's link. */
export const MAIN_VIEW_MAP: Readonly<Record<string, { view: string; deeplink: string }>> = {
  'nuvikwork.settings.connector': { view: 'connectors', deeplink: CONNECTORS_MAIN_VIEW_PATH },
  'nuvikwork.skills': { view: 'skills', deeplink: 'skills' },
  'nuvikwork.plugins': { view: 'plugins', deeplink: 'plugins' },
};

/** The places for keys without a view of their own, and for everything below them. */
export const NAVIGATION_MAP: Readonly<Record<string, { mainView?: string; deeplink: string }>> = {
  'nuvikwork.settings': { deeplink: 'settings' },
  'nuvikwork.settings.connector': { mainView: 'connectors', deeplink: CONNECTORS_MAIN_VIEW_PATH },
  'nuvikwork.skills': { mainView: 'skills', deeplink: 'skills' },
  'nuvikwork.plugins': { mainView: 'plugins', deeplink: 'plugins' },
  'nuvikwork.usage': { deeplink: 'settings/usage' },
};

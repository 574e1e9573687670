import type { DesktopEvents } from '#shared/desktop-api.ts';
import type { PageMessage } from './page-messages.ts';

/** The ids of the settings pages. */
const SUPPORTED_SETTINGS_TABS = new Set([
  'preferences',
  'profile',
  'models',
  'permissions',
  'keyboard',
  'network',
  'about',
  'experimental',
]);
const mainViews = new Set(['new-chat', 'connectors', 'skills', 'artifact-space']);
const embeddedAppId = /^[a-z0-9]+(?:-[a-z0-9]+)*$/;

/**
 * What each kind of link says, by its host. Any program and web page can open a link, so a route takes only
 * what it knows and answers null for the rest.
 */
const routes: Record<string, (link: URL) => PageMessage | null> = {
  settings(link) {
    const [settingsTab = 'preferences'] = segmentsOf(link);
    return SUPPORTED_SETTINGS_TABS.has(settingsTab) ? navigate({ settingsTab }) : null;
  },
  'embedded-app'(link) {
    const id = segmentsOf(link).join('/');
    if (!embeddedAppId.test(id)) return null;
    return navigate({ mainView: 'embedded-app', embeddedAppId: id });
  },
  feedback: () => navigate({ feedback: true }),
  'connector-browser': (link) => ({
    channel: 'deeplink:connector-browser',
    event: { enable: link.searchParams.get('enable') === 'true' },
  }),
  'notification-click': ({ searchParams }) => ({
    channel: 'notification:clicked',
    event: {
      chatId: searchParams.get('chatId') ?? undefined,
      subChatId: searchParams.get('subChatId') ?? undefined,
      requestId: searchParams.get('requestId') ?? undefined,
    },
  }),
};

export function routeDeepLink(link: URL): PageMessage | null {
  if (mainViews.has(link.host)) return navigate({ mainView: link.host });
  return Object.hasOwn(routes, link.host) ? routes[link.host]!(link) : null;
}

function navigate(event: DesktopEvents['devizovev-connector:navigate']): PageMessage {
  return { channel: 'devizovev-connector:navigate', event };
}

function segmentsOf(link: URL): string[] {
  return link.pathname.split('/').filter(Boolean);
}

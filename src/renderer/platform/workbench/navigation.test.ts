import { beforeEach, expect, it, vi } from 'vitest';
import { Emitter } from '#shared/async/emitter.ts';
import type { NavigationTarget, NotificationClick } from '#shared/desktop-api.ts';
import type { AuthorizedWindowRoute } from '#shared/desktop-api/window-requests.ts';
import { silentLogger } from '#shared/logger.ts';
import { CommandRegistry } from './commands.ts';
import { followDeepLinks } from './deep-links.ts';
import { MainNavigation } from './navigation.ts';

const canShow = (type: string): boolean =>
  ['new-chat', 'chat', 'settings', 'connectors', 'embedded-app'].includes(type);

beforeEach(() => window.history.replaceState(null, '', '#'));

it('remembers over a reload where the window is', () => {
  const navigation = new MainNavigation({ canShow });
  expect(navigation.getCurrent()).toEqual({ type: 'new-chat' });
  const changed = vi.fn<() => void>();
  const unsubscribe = navigation.subscribe(changed);
  const view = { type: 'chat', chatId: 'a&b=c', subChatId: undefined } as const;
  expect(navigation.navigate(view)).toBe(true);
  expect(changed).toHaveBeenCalledOnce();
  unsubscribe();
  expect(new MainNavigation({ canShow }).getCurrent()).toEqual({ type: 'chat', chatId: 'a&b=c' });
  expect(navigation.getCurrent()).toBe(navigation.getCurrent());
});

it('goes nowhere for a reason that has gone, nor to what is not there', () => {
  const navigation = new MainNavigation({ canShow });
  const view = { type: 'chat', chatId: '1' } as const;
  expect(navigation.navigate(view, { isCurrent: () => false })).toBe(false);
  expect(new MainNavigation({ canShow: () => false }).navigate(view)).toBe(false);
  expect(navigation.getCurrent()).toEqual({ type: 'new-chat' });
});

it('leaves a view only while the user is still there', () => {
  const navigation = new MainNavigation({ canShow });
  const view = { type: 'connectors', detail: 'google' } as const;
  for (const shown of [{ type: 'settings' }, view] as const) {
    navigation.navigate(shown);
    navigation.leave(view, { type: 'connectors' });
    expect(navigation.getCurrent()).toEqual({ type: shown.type });
  }
});

it('follows links and notifications from outside', () => {
  const links = new Emitter<NavigationTarget>();
  const clicks = new Emitter<NotificationClick>();
  const routes = new Emitter<AuthorizedWindowRoute>();
  const browserLinks = new Emitter<{ enable: boolean }>();
  const navigation = new MainNavigation({ canShow });
  const notifyDeeplinkRendererReady = vi.fn<() => Promise<void>>(async () => {});
  const stop = followDeepLinks({
    desktop: {
      onDevizOvevConnectorNavigate: links.on,
      onNotificationClicked: clicks.on,
      onMainWindowNavigate: routes.on,
      onDeeplinkConnectorBrowser: browserLinks.on,
      notifyDeeplinkRendererReady,
    },
    commands: new CommandRegistry(),
    navigation,
    log: silentLogger,
  });
  expect(notifyDeeplinkRendererReady).toHaveBeenCalledOnce();
  links.emit({ settingsTab: 'keyboard' });
  expect(navigation.getCurrent()).toEqual({ type: 'settings', page: 'keyboard' });
  links.emit({ mainView: 'unheard-of' });
  links.emit({ feedback: true });
  expect(navigation.getCurrent()).toMatchObject({ type: 'settings' });
  links.emit({ mainView: 'embedded-app', embeddedAppId: 'wiki' });
  expect(navigation.getCurrent()).toEqual({ type: 'embedded-app', route: 'wiki' });
  clicks.emit({ chatId: '7', subChatId: '8' });
  expect(navigation.getCurrent()).toEqual({ type: 'chat', chatId: '7', subChatId: '8' });
  routes.emit({ view: 'new-chat', newChatLocalProjectId: '9' });
  expect(navigation.getCurrent()).toEqual({ type: 'new-chat', localProjectId: '9' });
  browserLinks.emit({ enable: true });
  expect(navigation.getCurrent()).toEqual({ type: 'connectors', tab: 'installed' });
  stop();
  expect(links.hasListeners || clicks.hasListeners || routes.hasListeners).toBe(false);
});

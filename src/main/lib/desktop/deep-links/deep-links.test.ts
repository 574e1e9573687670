import { describe, expect, it, vi } from 'vitest';
import type { ShellWindow } from '#platform/shell/api.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { runWithTestIdentity, testIdentityScope } from '#test/identity.ts';
import { DeepLinks } from './deep-links.ts';
import { DeeplinkRoutes } from './routes.ts';

function prepare(platform = 'linux') {
  const sent: unknown[] = [];
  const closed = new Emitter();
  const bringToFront = vi.fn<() => void>();
  const window = { page: { id: 7 }, onClosed: closed.on } as unknown as ShellWindow;
  const routes = new DeeplinkRoutes({
    windows: {
      getMainWindow: () => undefined,
      getMainWorkspaceWindow: () => undefined,
      createMainWindow: async () => window,
    },
    bringToFront,
    messages: { sendDeeplinkMessage: (_window, message) => void sent.push(message), forget() {} },
    platform,
    log,
  });
  return { links: new DeepLinks({ routes, log }), routes, sent, bringToFront, closed };
}

it("accepts only the build's own scheme if it has one", () => {
  const links = new DeepLinks({ routes: prepare().routes, scheme: ' acme ', log });
  expect(links.findIn(['nuvikwork://settings', 'acme://skills'])).toBe('acme://skills');
});

describe('a deep link', () => {
  async function open(link: string): Promise<unknown[]> {
    const { links, sent, bringToFront } = prepare();
    await links.handleDeepLink(link);
    await links.markReady();
    expect(bringToFront).toHaveBeenCalledTimes(sent.length);
    return sent;
  }

  const navigate = (event: unknown) => [{ channel: 'devizovev-connector:navigate', event }];
  const connectorBrowser = (enable: boolean) => [
    { channel: 'deeplink:connector-browser', event: { enable } },
  ];

  const proposeConnector = [
    { channel: 'deeplink:mcp-add', event: { name: 'crm', entry: { url: 'x' } } },
  ];

  it.each([
    ['settings', navigate({ settingsTab: 'preferences' })],
    ['settings/keyboard/x', navigate({ settingsTab: 'keyboard' })],
    ['settings/models', navigate({ settingsTab: 'models' })],
    ['settings/constructor', []],
    ['embedded-app/my-app-2/', navigate({ mainView: 'embedded-app', embeddedAppId: 'my-app-2' })],
    ['embedded-app/My-app', []],
    ['embedded-app/a--b', []],
    ['embedded-app/a%2Fb', []],
    ['embedded-app/%E0', []],
    ['embedded-app/%61pp', navigate({ mainView: 'embedded-app', embeddedAppId: 'app' })],
    ['connectors', navigate({ mainView: 'connectors' })],
    ['apps/open', navigate({ mainView: 'office-apps', tab: 'installed' })],
    [
      'apps/open?appId=com.example.list&prompt=Read%20@[file:x]',
      navigate({ mainView: 'office-apps', id: 'com.example.list', use: 'Read @ [file:x]' }),
    ],
    ['apps/open?appId=../x', []],
    ['apps/remove?appId=com.example.list', []],
    ['feedback', navigate({ feedback: true })],
    ['connector-browser?enable=true', connectorBrowser(true)],
    ['connector-browser?enable=TRUE', connectorBrowser(false)],
    ['mcp/add?name=crm&config=%7B%22url%22%3A%22x%22%7D', proposeConnector],
    [`mcp/add?name=crm&config=${btoa('{"url":"x"}')}`, proposeConnector],
    ['mcp/add?name=crm&config=x', []],
    ['mcp/remove?name=crm&config={}', []],
    [
      'notification-click?chatId=a&x=b',
      [{ channel: 'notification:clicked', event: { chatId: 'a' } }],
    ],
    ['toString', []],
    ['', []],
  ])('to "%s" sends %j', async (address, expected) => {
    expect(await open(`nuvikwork://${address}`)).toEqual(expected);
  });

  it('of another scheme is ignored', async () => {
    expect(await open('https://settings')).toEqual([]);
  });

  it('waits for readiness: every notification click, but only the latest navigation', async () => {
    const { links, sent } = prepare();
    const openUrl = new Emitter<string>();
    links.registerOpenUrlHandler(openUrl.on);
    for (const address of ['notification-click?chatId=a', 'settings', 'feedback']) {
      openUrl.emit(`nuvikwork://${address}`);
    }
    await links.handleDeepLink('nuvikwork://notification-click?chatId=a', 'startup-argv');
    expect(sent).toEqual([]);
    await links.markReady();
    expect(sent).toMatchObject([{ event: { chatId: 'a' } }, { event: { feedback: true } }]);
    openUrl.emit('nuvikwork://connectors');
    await expect.poll(() => sent).toHaveLength(3);
  });

  it('to a shared skill carries a grant that ends with the window', async () => {
    const { links, routes, sent, closed } = prepare();
    const revoke = vi.fn<(pageId: number) => void>();
    routes.shareGrants = {
      createEnterpriseSkillShareGrant: (shareId, pageId) => `${shareId}@${pageId}`,
      revokeEnterpriseSkillShareGrants: revoke,
    };
    await links.handleDeepLink('nuvikwork://skills?shareId=ent-s');
    expect(sent).toEqual(
      navigate({ mainView: 'skills', shareId: 'ent-s', enterpriseInstallToken: 'ent-s@7' }),
    );
    // Anybody may open a public share.
    sent.length = 0;
    await links.handleDeepLink('nuvikwork://plugins?shareId=s');
    expect(sent).toEqual(navigate({ mainView: 'plugins', shareId: 's' }));
    closed.emit();
    expect(revoke).toHaveBeenCalledExactlyOnceWith(7);
  });
});

it('to a session of an application opens its task, and the application learns of the link', async () => {
  const { links, routes, sent } = prepare();
  const open = vi.fn<(launch: object) => Promise<void>>(async () => {
    throw new Error('It has no onOpen');
  });
  const findTaskId = (appId: string, id: string) => (id === 'known' ? `${appId}'s` : undefined);
  routes.appLinks = { findTaskId, open };
  await links.markReady();
  await links.handleDeepLink('nuvikwork://apps/open?appId=crm&sessionId=known&viewInput=7');
  await links.handleDeepLink('nuvikwork://apps/open?appId=crm&sessionId=other');
  expect(sent).toMatchObject([
    { channel: 'notification:clicked', event: { chatId: "crm's" } },
    { event: { mainView: 'office-apps', id: 'crm' } },
  ]);
  expect(open).toHaveBeenCalledWith({ appId: 'crm', sessionId: 'known', viewInput: 7 });
});

it("opens a notification's task only for the identity that it was shown to", async () => {
  const { routes, sent, bringToFront } = prepare();
  routes.taskActivations = {
    take: (id) => ({ click: { chatId: id }, scope: testIdentityScope('ann') }),
  };
  const click = () => routes.route(new URL('nuvikwork://notification-click?taskActivationId=t'));
  await runWithTestIdentity(click, 'bob');
  expect(bringToFront).not.toHaveBeenCalled();
  await runWithTestIdentity(click, 'ann');
  expect(sent).toEqual([{ channel: 'notification:clicked', event: { chatId: 't' } }]);
});

it.each([
  ['openharmony', 1],
  ['linux', 2],
])('delivers a repeated notification click on %s %i time(s)', async (platform, count) => {
  const { routes, sent } = prepare(platform);
  await routes.deliverNotificationClick('uri', { chatId: 'a' });
  await routes.deliverNotificationClick('uri', { chatId: 'a' });
  expect(sent).toHaveLength(count);
});

import { setImmediate } from 'node:timers/promises';
import { describe, expect, it, onTestFinished } from 'vitest';
import type { ApiRequest } from '#main/lib/config/product-api/send-request.ts';
import type { AccessSwitches } from '#shared/industry-editions/records.ts';
import { silentLogger } from '#shared/logger.ts';
import { AppProfileFacade } from '#shared/profile/app-profile.ts';
import { profileDefinition } from '#shared/profile/profile-definition.ts';
import type { ProfileRuntime } from '#shared/profile/runtime-schema.ts';
import type { ModuleRefreshReceipt } from '../client-config/lanes/receipts.ts';
import { createTestOverrideService } from '../test/override-service.ts';
import type { AccountResponse } from './account-api.ts';
import { AppModes } from './app-modes.ts';
import {
  embeddedAppsClientConfigAdapter,
  userMenuEmbeddedAppId,
} from '../client-config/adapters/embedded-apps.ts';
import { listMenuLinks } from './menu-links.ts';
import { AppModeRemote, unwrapAppModeRemoteResponse } from './remote-profile.ts';
import { readWindowLayout, resolveSystemView } from './window-layout.ts';

const edition = { tier: 'enterpriseStandard', deployment: 'saas' } as const;
const scope = { sourceId: 'any', accountId: 'ann', orgId: 'harbour', sourceAuthorityKey: 'key' };
const closed = { ecommerce_enabled: false };
const ok = (data: unknown): AccountResponse => ({ ok: true, status: 200, data: { data } });

/** Signs in a member who prefers e-commerce. The test answers each policy refresh by hand. */
async function signIn(stored?: AccessSwitches) {
  const { overrides, profile } = createTestOverrideService();
  const refreshes: ((receipt: ModuleRefreshReceipt) => void)[] = [];
  const requests: ApiRequest[] = [];
  const server = { settings: ok({}), runningTasks: 0 };
  const userProfile = { mode: { effective: 'ecommerce' } };
  const modes = new AppModes({
    overrides,
    profile,
    async request(request) {
      requests.push(request);
      if (request.path.endsWith('settings')) return server.settings;
      return ok(request.method === 'GET' ? { profile: userProfile } : userProfile);
    },
    peekPersistedPolicy: () => stored,
    runAppModeAccessRefresh: () => new Promise((resolve) => refreshes.push(resolve)),
    resolvePolicySourceAuthorityKey: () => 'key',
    readAvailableEditions: async () => ({ status: 'ready', editions: [] }),
    getLanguage: () => 'en',
    log: silentLogger,
  });
  modes.connect();
  overrides.connect({ countAppModeRunningTasks: () => server.runningTasks });
  overrides.handleLoggedIn({ identityKey: 'ann', accountId: 'ann', orgId: 'harbour', edition });
  await setImmediate();
  const answer = async (change: Partial<ModuleRefreshReceipt>, projection: object = {}) => {
    const ids = { sourceId: 'any', moduleKey: 'any', requestId: '1', resultId: '1', epoch: 0 };
    const outcome = { kind: 'unchanged', projection } as const;
    refreshes.at(-1)?.({ ...ids, scope, origin: 'network', outcome, ...change });
    await setImmediate();
  };
  return { modes, overrides, profile, server, requests, refreshes, answer };
}

describe('the layout of the window', () => {
  const withRuntime = (runtime: ProfileRuntime): AppProfileFacade => {
    const profile = new AppProfileFacade();
    profile.bootstrap({ ...profileDefinition, runtime });
    return profile;
  };

  const configureApps = (config: Record<string, unknown>): void => {
    const options = {
      payloadKind: 'module-config',
      generation: 1,
      edition: { tier: 'personal', deployment: 'saas' },
    } as const;
    const prepared = embeddedAppsClientConfigAdapter.prepare(config, options);
    onTestFinished(() => embeddedAppsClientConfigAdapter.reset?.());
    embeddedAppsClientConfigAdapter.apply(prepared.ok ? prepared.value : null, options);
  };

  it('offers the known links that an organisation has set, and none that it hides', () => {
    const items = [
      { id: 'custom-menu-1', visible: true, name: 'Handbook', url: 'https://desk.test/' },
      { id: 'aboutUs', visible: true },
      { id: 'newUserGuide', visible: false },
    ];
    const links = { helpDocs: 'https://help.test/', newUserGuide: 'https://guide.test/' };
    const list = (userMenu: ProfileRuntime['userMenu']) =>
      listMenuLinks(withRuntime({ userMenu })).map(({ name }) => name);
    expect(list({ items, links })).toEqual(['Handbook', 'About us', 'Help']);
    expect(list({ items, links: { aboutUs: false } })).toEqual(['Handbook']);
    const visibility = { 'custom-menu-1': { visible: false } };
    expect(list({ items, links, visibility })).toEqual(['About us', 'Help']);
    expect(list({})).toEqual([]);
  });

  it('opens the web applications that the organisation has configured inside the window', () => {
    const item = { kind: 'item', name: 'Wiki', icon: 'book', embeddedApp: undefined } as const;
    const wiki = { ...item, id: 'wiki', url: 'https://wiki.test/', openMode: 'embedded' } as const;
    const handbook = { id: 'custom-menu-1', visible: true, name: 'Handbook', url: wiki.url };
    const userMenu = { items: [{ ...handbook, openMode: 'embedded' as const }] };
    const read = () => {
      const navigation = { items: [wiki, { ...wiki, id: 'news', openMode: 'external' as const }] };
      const profile = withRuntime({ sidebar: { navigation }, userMenu });
      return [...readWindowLayout('en', profile).links, ...listMenuLinks(profile)].map(
        ({ embeddedAppId }) => embeddedAppId,
      );
    };
    expect(read()).toEqual([undefined, undefined, undefined]);
    configureApps({ navigation: { items: [wiki] }, personalization: { userMenu } });
    const wikiId = expect.stringMatching(/^nav-wiki-/) as string;
    expect(read()).toEqual([wikiId, undefined, userMenuEmbeddedAppId(handbook.id)]);
  });

  it('replaces the market views for which the organisation has a page of its own', () => {
    const page = {
      kind: 'item',
      icon: 'book',
      openMode: 'embedded',
      embeddedApp: undefined,
    } as const;
    const toPage = (name: string) => ({ ...page, id: name, name, url: 'https://own.test/' });
    const navigation = { items: [toPage('Our skills'), toPage('Withdrawn')] };
    const sidebar = {
      navigation,
      policy: { systemViewOverridesEnabled: true },
      systemViewOverrides: { skills: ['gone', 'Our skills'], plugins: 'Withdrawn' },
    };
    configureApps({ navigation: { items: navigation.items.slice(0, 1) } });
    const profile = withRuntime({ sidebar });
    const { links, systemViewApps } = readWindowLayout('en', profile);
    expect(systemViewApps).toEqual({ skills: links[0]!.embeddedAppId });
    expect(systemViewApps.skills).toMatch(/^nav-our-skills-/);
    expect(resolveSystemView('plugins', profile).kind).toBe('unavailable');
  });

  it('follows what the package sets, not only what the account’s server sends', () => {
    const wiki = {
      id: 'wiki',
      name: 'Wiki',
      icon: 'book',
      kind: 'item',
      embeddedApp: { route: 'wiki', web: { kind: 'online', url: 'https://wiki.test/' } },
    } as const;
    const layout = readWindowLayout(
      'en',
      withRuntime({
        settings: { visibility: { network: { visible: false }, about: { visible: true } } },
        plugins: { policy: { forceAllowPersonalUpload: true } },
        sidebar: {
          text: {
            cron: 'Plans',
            cronZhCN: '计划',
            skillsEn: 'Know-how',
            officeAppsTitleEn: 'Tools',
          },
          order: ['cron', 'extensions', 'ecommerceApps', 'pages'],
          visibility: { extensions: { visible: false } },
          navigation: { items: [wiki, { ...wiki, kind: 'group', children: [wiki] }] },
        },
        skills: { policy: { enterpriseMarketEmptyStatePresentation: 'legacy' } },
      }),
    );
    expect(layout.hiddenEntries.settings).toEqual(['network']);
    expect(layout.names).toMatchObject({
      cron: 'Plans',
      skills: 'Know-how',
      officeApps: 'Tools',
    });
    const dashboards = 'ecommerceBusinessDashboard';
    const order = ['cron', 'extensions', dashboards, 'reference-kits', 'pages'];
    expect(layout.order).toEqual(order);
    expect(layout.hiddenIds).toEqual(['extensions']);
    const link = { name: 'Wiki', url: 'https://wiki.test/' };
    expect(layout.links).toEqual([link, { ...link, group: 'Wiki' }]);
    expect(layout.markets).toEqual({
      isEnterpriseFirst: false,
      alwaysAllowedUploads: { skill: false, plugin: true, connector: false },
      emptyStates: { skills: 'legacy', plugins: 'standard' },
    });
  });
});

it('greets with the text that the organisation has set', async () => {
  const { modes, profile } = await signIn({});
  const text = { greetingDefault: 'Hello', welcomeWithoutProjectEn: 'Welcome to Harbour' };
  profile.applyRemoteOverride({ homepage: { text } });
  expect(await modes.getHomeTexts()).toMatchObject({ prompt: 'Welcome to Harbour' });
});

describe('the access policy', () => {
  const failure = (failureKind: 'transient' | 'authorization-rejected') =>
    ({ outcome: { kind: 'failed', failureKind } }) as const;

  it.each<[string, Partial<ModuleRefreshReceipt>, string]>([
    ['a denial from the network', {}, 'standard'],
    ['a denial from the cache', { origin: 'cache-restore' }, 'ecommerce'],
    ["another organisation's denial", { scope: { ...scope, orgId: 'other' } }, 'ecommerce'],
    ['an outage', failure('transient'), 'ecommerce'],
    ['a rejected account', failure('authorization-rejected'), 'standard'],
  ])('after %s leaves the right mode active', async (_name, receipt, modeId) => {
    const { profile, answer } = await signIn({});
    expect(profile.appModeId).toBe('ecommerce');
    await answer(receipt, closed);
    expect(profile.appModeId).toBe(modeId);
  });

  it.each([
    [0, 'ecommerce'],
    [1, 'standard'],
  ])('that reopens a mode with %i running tasks ends in %s', async (runningTasks, modeId) => {
    const { profile, server, answer } = await signIn(closed);
    expect(profile.appModeId).toBe('standard');
    server.runningTasks = runningTasks;
    await answer({});
    expect(profile.appModeId).toBe(modeId);
  });

  it('is read once for checkpoints in a row, and names the modes that it closes', async () => {
    const { modes, refreshes, answer } = await signIn({});
    const closedIds: string[] = [];
    modes.checkpoints.onModeClosed(({ id }) => closedIds.push(id));
    modes.checkpoints.beginOrgPolicyCheckpoint('system-resume');
    modes.checkpoints.beginOrgPolicyCheckpoint('system-resume');
    await setImmediate();
    expect(refreshes).toHaveLength(2);
    await answer({}, closed);
    expect(closedIds).toEqual(['ecommerce']);
  });
});

describe('the edition client', () => {
  it('says whether a refused change was stored', async () => {
    const { modes, server, requests } = await signIn({});
    server.settings = ok(closed);
    const prefer = (preferredIndustryCode: string) =>
      modes.client.updateIndustryEditionPreferences({ preferredIndustryCode });
    const refusal = (stored: boolean) => ({ code: 'FORBIDDEN', trpcDetails: { stored } });
    await expect(prefer('ecommerce')).rejects.toMatchObject(refusal(false));
    expect(requests.map(({ method }) => method)).not.toContain('PATCH');
    await expect(prefer('legal')).rejects.toMatchObject(refusal(true));
  });

  it('tells settings that are unreachable from settings that are refused', async () => {
    const { modes, server } = await signIn({});
    const fields = [{ industryCode: 'ecommerce', accessField: 'ecommerce_enabled' }];
    const readPolicy = () => modes.client.readOrganizationIndustryEditionPolicy(fields);
    server.settings = { ok: false, status: 503, data: undefined };
    expect(await readPolicy()).toEqual({ kind: 'unavailable' });
    expect(await modes.client.getIndustryEditionAccess('ecommerce')).toBe(true);
    server.settings = { ok: false, status: 403, data: undefined };
    expect(await readPolicy()).toEqual({ kind: 'rejected' });
    await expect(modes.client.getIndustryEditionAccess('ecommerce')).rejects.toThrow('FORBIDDEN');
  });

  it('cancels a request when the account signs out', async () => {
    const { modes, overrides } = await signIn({});
    const reading = modes.client.getIndustryEditionPreferences();
    overrides.handleLoggedOut();
    await expect(reading).rejects.toThrow('CANCELLED');
  });
});

describe('the remote profile', () => {
  it.each([
    [{ ok: false, status: 500, data: { code: 'ok' } }, 'read failed (HTTP 500, code ok)'],
    [
      { ok: false, status: 403, data: { msg: 'denied', trace_id: 't1' } },
      'read failed (HTTP 403, code -): denied [requestId t1]',
    ],
    [{ ok: true, status: 200, data: { code: 'busy' } }, 'read failed (HTTP 200, code busy)'],
  ])('reports the failure %j', (response, message) => {
    expect(() => unwrapAppModeRemoteResponse(response, 'read')).toThrow(message);
  });

  it("keeps personal tags and preferences from an organisation's member", async () => {
    const tags = { ecommerce_user: 'confirmed', region: 'north', empty: '', count: 3 };
    const profile = { mode: { effective: '' }, tags, preferences: { ecommerce_intro: {} } };
    const request = async () => ok({ profile });
    const remote = new AppModeRemote({ request, getEdition: () => edition, log: silentLogger });
    expect(await remote.fetchProfile()).toEqual({
      effectiveModeId: null,
      context: { tags: { region: 'north' }, preferences: {} },
    });
    await expect(remote.patchPreferences({ ecommerce_intro: {} })).rejects.toThrow(
      'ENTERPRISE_APP_MODE_PREFERENCE_UNSUPPORTED',
    );
  });
});

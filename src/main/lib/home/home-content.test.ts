import { createHash } from 'node:crypto';
import { beforeAll, expect, it, onTestFinished, test } from 'vitest';
import { getGateRegistry } from '#main/lib/config/gates/gate-registry.ts';
import { keepGatesOnAccount } from '#main/lib/remote-config/follow-account.ts';
import { ConfigService } from '#main/lib/remote-config/service/config-service.ts';
import { createValueCache } from '#main/lib/remote-config/service/value-cache.ts';
import { featureGateNamespace } from '#shared/feature-gate.ts';
import { campaignBarSchema } from '#shared/home/campaign-bar.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { profileDefinition } from '#shared/profile/profile-definition.ts';
import { silentLogger } from '#shared/logger.ts';
import { serviceOrigins } from '#shared/profile/origins.ts';
import { signInTestAccount } from '#test/account.ts';
import { openTestDatabase } from '#test/database.ts';
import { eventually } from '#test/eventually.ts';
import { ActivitySlots } from './activity-slots.ts';
import { describeIssues } from './content-entry.ts';
import { resolveExtensionPageBanner } from './extension-page-banners.ts';
import { homepageResourceHttpNotFound, resolvePluginDetail } from './featured-items.ts';
import { listSuggestionGroups } from './homepage-slots.ts';
import { campaignBar, listNotices } from './notices.ts';
import { getOperationalContent, homeActivitySlot } from './operational-content.ts';
import { listScheduleTemplates, parseCronPromptTemplatesMtConfig } from './schedule-templates.ts';

beforeAll(() => AppProfile.bootstrap(profileDefinition));

it('shows what the service delivers, and nothing that it does not', async () => {
  openTestDatabase();
  const { backend, manager } = await signInTestAccount();
  const service = new ConfigService({
    accounts: manager,
    registry: getGateRegistry(),
    resolveParams: () => ({ baseUrl: serviceOrigins.config }),
    resolveConfigServiceClientVersion: () => '1.0.0',
    fetch: (input, init) => backend.fetch(input, init),
    cache: createValueCache(silentLogger),
    log: silentLogger,
  });
  onTestFinished(() => service.stopConfigService('test'));
  onTestFinished(keepGatesOnAccount(manager, service, () => () => {}));
  await eventually(() => service.ready.isReady).toBe(true);
  getOperationalContent();
  const deliver = async (key: string, value: unknown): Promise<void> => {
    backend.configuration.set('operation', `component:${key}`, value);
    expect(await service.refreshConfigService()).toEqual({ status: 'success' });
  };

  await eventually(async () => (await listScheduleTemplates('en')).length).toBeGreaterThan(4);
  const titles = async (language: string) =>
    (await listScheduleTemplates(language)).map(({ title }) => title);
  expect(await titles('en')).toContain('Weekly report');
  expect(await titles('zh-TW')).toContain('周报');
  expect(listSuggestionGroups('en').map(({ name }) => name)).toEqual([
    'Documents',
    'Figures',
    'Meetings',
  ]);
  const showAll = () => [
    campaignBar.get(),
    ...(['home', 'sidebar', 'startup'] as const).flatMap((place) => listNotices(place, 'en')),
    resolveExtensionPageBanner('plugins').value,
  ];
  expect(showAll()).toEqual([null, null]);

  const action = { label: 'Read more', url: 'https://example.com/news' };
  const content = { en: { title: 'News', action } };
  await deliver('SidebarSurveyBanner', { id: 's', enabled: true, content });
  expect(listNotices('sidebar', 'zh')).toMatchObject([{ title: 'News', actions: [action] }]);
  await deliver('SidebarSurveyBanner', { id: 's', enabled: 'yes', content });
  expect(listNotices('sidebar', 'zh')).toHaveLength(1);
  await deliver('SidebarSurveyBanner', null);
  expect(listNotices('sidebar', 'zh')).toEqual([]);

  await deliver('MobileDownload', { channels: [{ name: { en: 'App' }, url: action.url }] });
  expect(listNotices('home', 'en')).toMatchObject([{ actions: [{ label: 'App' }] }]);
  AppProfile.selectRuntimeMode('ecommerce');
  expect(listNotices('home', 'en')).toEqual([]);
  AppProfile.selectRuntimeMode('standard');
  await deliver('MobileDownload', { channels: 'none' });
  expect(listNotices('home', 'en')).toEqual([]);

  const proactive = {
    id: 'watch',
    order: 1,
    enabled: true,
    content: {
      zh: { title: '跟进', prompt: '跟进', scheduleLabel: '' },
      en: { title: 'Follow up', prompt: 'Follow up', scheduleLabel: '' },
    },
    schedulePreset: { frequency: 'daily', time: '08:00' },
  };
  await deliver('ProactiveTaskTemplates', { schemaVersion: 1, items: [proactive] });
  expect(await titles('en')).not.toContain('Follow up');
  backend.configuration.set(featureGateNamespace, 'proactive-work', { enabled: true });
  await service.refreshConfigService();
  expect(await titles('en')).toContain('Follow up');

  await deliver('PluginsPageBanner', { items: [{ id: 'b', content }] });
  expect(resolveExtensionPageBanner('plugins')).toMatchObject({ source: 'native' });
  await deliver('PluginsPageBanner', { items: [] });
  expect(resolveExtensionPageBanner('plugins')).toMatchObject({ source: 'fallback', value: null });
});

test('a campaign bar needs one language, and gets its defaults', () => {
  const primaryAction = { label: 'Go', action: 'dismiss' };
  const bar = { id: 'a', fatigue: {}, content: { en: { title: 'T', primaryAction } } };
  expect(campaignBarSchema.parse(bar)).toMatchObject({
    severity: 'primary',
    fatigue: { cooldownHours: 24, maxImpressions: 3 },
  });
  const { error } = campaignBarSchema.safeParse({ id: 'a', content: {} });
  expect(describeIssues(error!)).toEqual(['content: content 至少需要 zh 或 en 一种语言']);
  const later = { ...bar, startAt: '2027-01-01T00:00:00+08:00' };
  expect(campaignBarSchema.safeParse(later).success).toBe(false);
});

test('the templates of a mode fall back to Chinese, and one bad template refuses them all', () => {
  const item = {
    id: 'a',
    order: 1,
    enabled: true,
    title: '周报',
    prompt: '写周报',
    scheduleLabel: '每周',
    titleEn: '',
    promptEn: 'Write it',
    frequency: 'weekly',
    time: '09:00',
    weekdays: ' 1, 3 ,5,',
    iconUrl: 'http://example.com/a.png',
  };
  const parse = (...items: object[]) =>
    parseCronPromptTemplatesMtConfig({ schemaVersion: 1, items });
  const [weekly, daily] = parse(item, { ...item, id: 'b', frequency: 'daily' }).items;
  expect(weekly).toMatchObject({
    content: { en: { title: '周报', prompt: 'Write it' } },
    schedulePreset: { weekdays: [1, 3, 5] },
  });
  expect(weekly).not.toHaveProperty('iconUrl');
  expect(daily?.schedulePreset).not.toHaveProperty('weekdays');
  expect(() => parse(item, item)).toThrow('Duplicate cron template ID');
  expect(() => parse(item, { ...item, id: 'b', time: '25:00' })).toThrow('time');
});

test('a featured plugin opens only if the market offers it here', async () => {
  const resolve = (detail: object, listed: object[] = [], id = 'kit') =>
    resolvePluginDetail(
      id,
      () => {},
      undefined,
      { uuid: 'card', externalRef: 'kit' },
      {
        getPluginDetail: async () => ({ plugin_id: 'kit', plugin_name: 'Kit', ...detail }),
        listPlugins: async () => ({ plugins: listed, pages: { current_page: 1, total_size: 1 } }),
      },
    );
  const active = { plugin_id: 'kit', status: 'active', version: '2' };
  expect(await resolve({ clients: ['desktop'] }, [active])).toMatchObject(active);
  const refusals: [string, object, object[]?][] = [
    ['HOMEPAGE_MARKET_UNAVAILABLE', {}, [active, active]],
    ['HOMEPAGE_MARKET_UNAVAILABLE', { status: 'offline' }],
    ['HOMEPAGE_UNSUPPORTED', { status: 'active', clients: ['mobile'] }],
    ['HOMEPAGE_IDENTITY_MISMATCH', { ...active, plugin_id: 'other' }],
  ];
  for (const [code, detail, listed] of refusals) {
    await expect(resolve(detail, listed)).rejects.toThrow(code);
  }
});

test.each<[unknown, 'detail' | 'download', string | undefined]>([
  [{ status: 404 }, 'detail', 'HOMEPAGE_NOT_FOUND'],
  [{ response: { status: '404' } }, 'download', 'HOMEPAGE_DOWNLOAD_NOT_FOUND'],
  [{ status: 500, message: 'HTTP error 404' }, 'detail', undefined],
  [new Error('x', { cause: 'Download failed: 404' }), 'detail', 'HOMEPAGE_DOWNLOAD_NOT_FOUND'],
  [{ cause: { message: 'Download failed: 404' } }, 'detail', 'HOMEPAGE_DOWNLOAD_NOT_FOUND'],
  [new Error('Market: HTTP error 404: gone'), 'download', 'HOMEPAGE_NOT_FOUND'],
])('finds out that the market no longer has something: %o', (error, kind, code) => {
  expect(homepageResourceHttpNotFound(error, kind)).toBe(code);
});

const host = 'https://cdn.example.com';
const folder = `${host}/activities/spring`;
const page = '<p>Spring</p>';

/** Serves the channel of an activity. A file can be replaced, and held back until `release` is called. */
function serveChannel() {
  const version = { version: '2', entry: `${folder}/2/index.html` };
  const digest = createHash('sha256').update(page).digest('hex').toUpperCase();
  const files = new Map<string, unknown>([
    [`${folder}/channels/stable.json`, { ...version, manifestUrl: `${folder}/2/manifest.json` }],
    [`${folder}/2/manifest.json`, { ...version, activityId: 'spring', sha256: digest }],
    [`${folder}/2/index.html`, page],
  ]);
  const waiting: (() => void)[] = [];
  const held = new Set<string>();
  const warnings: string[] = [];
  const slots = new ActivitySlots({
    async fetch(url) {
      if (held.has(url)) await new Promise<void>((resolve) => waiting.push(resolve));
      const file = files.get(url);
      const body = typeof file === 'string' ? file : JSON.stringify(file);
      return new Response(body, { status: file === undefined ? 404 : 200 });
    },
    log: { ...silentLogger, warn: (_message, data) => void warnings.push(JSON.stringify(data)) },
  });
  const update = (channelUrl?: string, more = {}) =>
    slots.updateSlot(homeActivitySlot, {
      activities: [
        {
          schemaVersion: 1,
          activityId: 'spring',
          slotId: homeActivitySlot,
          enabled: true,
          priority: 1,
          renderMode: 'page',
          fallback: { title: { en: 'Spring' } },
          channelUrl,
          ...more,
        },
      ],
    });
  const show = async () => (await slots.show(homeActivitySlot, 'en'))?.html;
  return { files, held, waiting, warnings, slots, update, show };
}

test('an activity is shown only as it was published', async () => {
  const channel = `${folder}/channels/stable.json`;
  const { files, update, show, warnings } = serveChannel();
  await update(channel);
  expect(await show()).toBe(page);
  // The page has changed since it was checked.
  files.set(`${folder}/2/index.html`, '<p>Other</p>');
  expect(await show()).toBeUndefined();

  const pointer = files.get(channel) as object;
  const manifest = `${folder}/2/manifest.json`;
  const cases: [string, object | undefined, string?][] = [
    ['channel-entry-sha-mismatch', {}],
    ['channel-manifest-url-missing', { manifestUrl: undefined }],
    ['channel-entry-url-out-of-scope', { entry: 'https://other.example.com/index.html' }],
    ['channel-entry-version-path-mismatch', { entry: `${folder}/3/index.html` }],
    ['channel-version-path-invalid', { version: '..' }],
    [
      'channel-manifest-http-404',
      { manifestUrl: `${folder}/3/manifest.json`, version: '3', entry: `${folder}/3/index.html` },
    ],
    ['channel-url-path-invalid', {}, `${host}/stable.json`],
    ['channel-url-activity-mismatch', {}, `${host}/summer/channels/stable.json`],
  ];
  expect(files.has(manifest)).toBe(true);
  for (const [code, change, address = channel] of cases) {
    files.set(address, { ...pointer, ...change });
    await update(address);
    expect(warnings.at(-1)).toContain(code);
  }
});

test('only the latest configuration of a slot takes effect', async () => {
  const channel = `${folder}/channels/stable.json`;
  const { held, waiting, slots, update, show } = serveChannel();
  held.add(channel);
  const slow = update(channel);
  await slots.updateSlot(homeActivitySlot, null);
  waiting.forEach((release) => release());
  await slow;
  expect(await show()).toBeUndefined();
});

import { expect, test } from 'vitest';
import { silentLogger } from '#shared/logger.ts';
import type { InstalledSkill } from '#shared/skills/skill-records.ts';
import { MarketSkills } from './market-skills.ts';
import { type MarketSkill, SkillExtensions, type SkillServices } from './skill-extensions.ts';

const skill: MarketSkill = {
  id: 'report',
  marketSkillId: 'report',
  name: 'report',
  description: 'Reports',
  version: '1',
  downloadUrl: 'https://market.example/report.zip',
  iconUrl: 'https://market.example/detail.png',
};

/** Each test registers only the operations that it needs. */
type Services = Pick<Partial<SkillServices>, 'captureMarketContext' | 'icons'> & {
  [Name in 'market' | 'installer' | 'organization' | 'developerCli']?: Partial<SkillServices[Name]>;
};

function createMarket(services: Services, installed: Partial<InstalledSkill>[] = []) {
  const extensions = new SkillExtensions();
  extensions.register(services as Partial<SkillServices>);
  return new MarketSkills({
    extensions,
    listInstalled: async () => installed as InstalledSkill[],
    log: silentLogger,
  });
}

test('a market detail ends with the industry selection that it was asked for', async () => {
  let isCurrent = true;
  const services: Services = {
    captureMarketContext: (code) => ({
      code,
      isCurrent: () => isCurrent,
      assertCurrent() {
        if (!isCurrent) throw new Error('Industry selection changed');
      },
    }),
    market: { getSkill: async () => skill },
    installer: { readPackageBody: async () => '\nDo it.\n' },
  };
  const detail = createMarket(services).getMarketSkillDetail('report', 'retail');
  expect(await detail).toMatchObject({ name: 'report', markdown: 'Do it.', tags: [] });
  isCurrent = false;
  await expect(createMarket(services).getMarketSkillDetail('report', 'retail')).rejects.toThrow(
    'Failed to get skill detail: Industry selection changed',
  );
  await expect(createMarket({}).getMarketSkillDetail('report')).rejects.toMatchObject({
    code: 'SKILL_SERVICE_UNAVAILABLE',
    message: 'Failed to get skill detail: SKILL_SERVICE_UNAVAILABLE',
  });
});

test('an icon comes from the cache, the market or the organisation', async () => {
  const icons: SkillServices['icons'] = {
    cache: async (_id, url) => `cached ${url}`,
    findCached: async (id) => (id === 'known' ? 'known icon' : null),
  };
  const market = {
    findIconUrl: () => Promise.reject(new Error('Offline')),
    getSkill: async () => skill,
  };
  const organization = {
    findSkillIconUrl: async () => ' https://company.example/icon.png ',
  };
  const installed = [{ folderName: 'report', installSource: 'enterprise-market' }];
  const captureMarketContext: SkillServices['captureMarketContext'] = (code) => ({
    code,
    isCurrent: () => true,
    assertCurrent() {},
  });
  const services = { icons, organization, captureMarketContext };
  const icon = async (skillId: string, more: object = {}, add: Services = {}) =>
    (
      await createMarket({ ...services, ...add }, installed).getSkillIconCached({
        skillId,
        ...more,
      })
    ).localPath;
  expect(await icon('report', { iconUrl: 'x' })).toBe('cached x');
  expect(await icon('known')).toBe('known icon');
  expect(await icon('report', {}, { market })).toBe(`cached ${skill.iconUrl}`);
  expect(await icon('report')).toBe('cached https://company.example/icon.png');
  // In an industry, only the market's own record of that skill counts.
  expect(await icon('other', { industryCode: 'retail' }, { market })).toBeNull();
});

test('the tools of the organisation are installed in the background', async () => {
  const started: string[] = [];
  const readiness = { installed: false, installing: false };
  let isOnline = true;
  const config = { enterprise: { enabled: true } };
  const market = createMarket({
    organization: {
      fetchMarketplaceConfig: async () => {
        if (!isOnline) throw new Error('Offline');
        return config;
      },
      storeMarketplaceConfig: () => void started.push('store'),
      loadMarketplaceConfig: () => config,
      syncConnectors: () => Promise.reject(new Error('Refused')),
    },
    developerCli: {
      getReadiness: async () => ({ ...readiness }),
      canInstall: () => true,
      install: async () => void started.push('install'),
      ensureSignOnCli: async () => void started.push('sign-on'),
    },
  });
  expect(await market.ensureMarketCliReady()).toEqual({ installed: false, installing: true });
  await new Promise(setImmediate);
  expect(started.splice(0).toSorted()).toEqual(['install', 'sign-on', 'store']);

  isOnline = false;
  readiness.installed = true;
  expect(await market.ensureMarketCliReady()).toEqual(readiness);
  await new Promise(setImmediate);
  expect(started).toEqual(['sign-on']);
});

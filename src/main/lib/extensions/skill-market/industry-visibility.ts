import type { InstalledSkill } from '#shared/skills/skill-records.ts';
import { connectorInstallSource } from './connector-skills/bundled-skill.ts';
import type { MarketSkillRecord } from './market-skill.ts';

interface IndustryMetadata {
  visibleIndustries?: readonly string[];
}

type MaybePromise<Value> = Value | Promise<Value>;

/** Skills from these sources never come from the public market. */
const privateSources = new Set([
  'builtin',
  'enterprise-market',
  'link',
  'private-market',
  connectorInstallSource,
]);

const publicSources = ['official', 'skill-square'];

/** Keeps the resources that the market shows in the industry. Without an industry it shows all. */
export function filterExtensionMarketItems<Item extends IndustryMetadata>(
  items: readonly Item[],
  industry: string | undefined,
): Item[] {
  return items.filter(
    ({ visibleIndustries }) =>
      industry === undefined || !visibleIndustries?.length || visibleIndustries.includes(industry),
  );
}

/** Removes the public resources that the selected industry does not show. Others are kept as they are. */
export async function filterPublicResourceIndustries<Item extends object>(
  items: readonly Item[],
  options: {
    /** Returns undefined for an item that no industry limits. */
    identify: (item: Item) => { id?: string } | undefined;
    fetchMetadata: (id: string) => Promise<IndustryMetadata>;
    getSelection: () => MaybePromise<string | undefined>;
  },
): Promise<(Item & IndustryMetadata)[]> {
  const { identify, fetchMetadata, getSelection } = options;
  const requests = new Map<string, Promise<IndustryMetadata>>();
  const fetchOnce = (id: string): Promise<IndustryMetadata> => {
    const request = requests.get(id) ?? fetchMetadata(id);
    requests.set(id, request);
    return request;
  };
  const described = await Promise.all(
    items.map(async (item) => {
      const identity = identify(item);
      if (!identity) return { item, isPublic: false };
      const { visibleIndustries } = identity.id ? await fetchOnce(identity.id) : {};
      return { item: { ...item, visibleIndustries }, isPublic: true };
    }),
  );
  const selection = await getSelection();
  return described
    .filter(
      ({ item, isPublic }) =>
        !isPublic || filterExtensionMarketItems([item], selection).length === 1,
    )
    .map(({ item }) => item);
}

interface FilterDeps {
  getIndustryMetadata: (skillId: string) => Promise<IndustryMetadata>;
  findCachedSkill: (skillId: string) => Promise<MarketSkillRecord | undefined>;
}

/** An installed skill and its id in the market's newer catalogue, as far as that is known. */
export type VisibleSkill<Skill> = Skill & IndustryMetadata & { marketResourceId?: string };

type Installed = Partial<
  Pick<InstalledSkill, 'installSource' | 'installMethod' | 'marketSkillId'>
> & { source?: string; ecosystemResourceId?: string };

/** Returns whether a skill was installed from the public market, even if its id there is unknown. */
export function hasPublicSource({ installSource = '' }: Pick<Installed, 'installSource'>): boolean {
  return publicSources.includes(installSource);
}

/** Returns whether an installed skill comes from the public market. */
export function isPublicMarketSkill({
  source,
  installSource = '',
  marketSkillId,
}: Installed): boolean {
  return source !== 'project' && !privateSources.has(installSource) && !!marketSkillId;
}

/** Keeps the installed skills that the selected industry shows. */
export async function filterIndustryVisibleSkills<Skill extends Installed>(
  skills: readonly Skill[],
  getSelection: () => MaybePromise<string | undefined>,
  { getIndustryMetadata, findCachedSkill }: FilterDeps,
): Promise<VisibleSkill<Skill>[]> {
  const visible = await filterPublicResourceIndustries(skills, {
    identify: (skill) => (isPublicMarketSkill(skill) ? { id: skill.marketSkillId } : undefined),
    fetchMetadata: getIndustryMetadata,
    getSelection,
  });
  return Promise.all(
    visible.map(async (skill): Promise<VisibleSkill<Skill>> => {
      const { source, installSource, installMethod, marketSkillId, ecosystemResourceId } = skill;
      const isFromMarket =
        source !== 'project' &&
        (!installSource || hasPublicSource(skill)) &&
        installMethod !== 'create';
      if (!marketSkillId || ecosystemResourceId || !isFromMarket) return skill;
      const record = await findCachedSkill(marketSkillId).catch(() => undefined);
      const { marketResourceId, legacySkillId } = record ?? {};
      return marketResourceId && legacySkillId === marketSkillId
        ? { ...skill, marketResourceId }
        : skill;
    }),
  );
}

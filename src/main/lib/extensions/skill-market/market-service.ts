import type {
  CategoryDictionary,
  MarketListQuery,
} from '#shared/extension-market/skill-records.ts';
import { errorMessage } from '#shared/errors.ts';
import { compareVersions } from '#shared/extension-market/compare-versions.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { InstalledSkill } from '#shared/skills/skill-records.ts';
import {
  type CachedDetail,
  type IndustryMetadata,
  normalizeIndustries,
} from './cache/market-cache.ts';
import { MetadataRefresh, type ReadToken } from './cache/metadata-refresh.ts';
import type { MarketContext } from '../skill-hub/hub-market-reader.ts';
import { hasPublicSource, isPublicMarketSkill } from './industry-visibility.ts';
import type { MarketSkillRecord } from './market-skill.ts';
import type { SkillApiClientImpl } from './skill-api-client.ts';
import type { SkillCacheManagerImpl } from './skill-cache.ts';

type Cache = Pick<
  SkillCacheManagerImpl,
  | 'getCachedIndustryMetadata'
  | 'getCachedList'
  | 'getCachedSkill'
  | 'setCachedList'
  | 'setCachedSkills'
>;

interface Deps {
  api: Pick<
    SkillApiClientImpl,
    'getSkill' | 'listSkills' | 'listCategories' | 'checkSkillVersions'
  >;
  cache: Cache;
  listInstalled: () => Promise<InstalledSkill[]>;
  now: () => number;
  log: CategoryLogger;
}

/** How a market skill relates to the installed ones. */
export interface LocalStatus {
  folderName?: string;
  installed: boolean;
  installedVersion?: string;
  isUpdateAvailable: boolean;
}

export interface DisplayMetadata {
  runtimeName: string;
  name: string;
  nameCn?: string;
}

const industryLifetimeMs = 10 * 60_000;
const exactPageSize = 100;

/** Answers questions about the public skill market, also from the last known list while it cannot be reached. */
export class MarketServiceImpl {
  readonly metadataRefresh = new MetadataRefresh();
  readonly #deps: Deps;
  #offlineMode = false;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** True after a lookup had to use the cache. */
  get offlineMode(): boolean {
    return this.#offlineMode;
  }

  async listPaginated(
    query: MarketListQuery & { page: number; pageSize: number },
    industry?: MarketContext,
  ): Promise<{ skills: MarketSkillRecord[]; totalSize: number; isOffline: boolean }> {
    const { api, cache, log } = this.#deps;
    const token = this.metadataRefresh.captureRead();
    const isWholeList = !query.keyword && !query.category && query.page === 1 && !industry;
    try {
      const page = await api.listSkills(query, industry);
      industry?.assertCurrent();
      this.#offlineMode = false;
      if (isWholeList) {
        const isCurrent = (): boolean => this.metadataRefresh.isCurrent(token);
        await cache.setCachedList(page.skills, { isCurrent }).catch(() => {});
      }
      await this.cacheIndustryMetadata(page.skills, token, industry);
      return { ...page, isOffline: false };
    } catch (error) {
      const cached = isWholeList ? await cache.getCachedList(Infinity) : null;
      if (!cached) throw error;
      log.warn('Failed to list market skills, using cache', { error: errorMessage(error) });
      this.#offlineMode = true;
      return { skills: cached, totalSize: cached.length, isOffline: true };
    }
  }

  async getDetail(skillId: string, industry?: MarketContext): Promise<MarketSkillRecord> {
    const token = this.metadataRefresh.captureRead();
    const skill = await this.#deps.api.getSkill(skillId, industry);
    industry?.assertCurrent();
    await this.cacheIndustryMetadata([skill], token, industry);
    return skill;
  }

  async getIconUrlById(skillId: string, industry?: MarketContext): Promise<string | undefined> {
    const cached = industry ? null : await this.#deps.cache.getCachedSkill(skillId);
    return cached?.item.iconUrl || (await this.getDetail(skillId, industry)).iconUrl || undefined;
  }

  async getCategoryDictionary(industry?: MarketContext): Promise<CategoryDictionary> {
    const categories = await this.#deps.api.listCategories('skill', industry);
    industry?.assertCurrent();
    return { sourceKey: industry?.code ?? '', categories };
  }

  /** Returns the published versions of the installed skills that come from the market. It is told of no others. */
  async checkVersions() {
    const installed = (await this.#deps.listInstalled()).filter(isPublicMarketSkill);
    return this.#deps.api.checkSkillVersions(installed.map(({ name }) => name));
  }

  async findExactByRuntimeName(runtimeName: string): Promise<MarketSkillRecord[]> {
    const { api, log } = this.#deps;
    const selectExact = (skills: readonly MarketSkillRecord[]) =>
      skills.filter(({ name }) => name === runtimeName);
    try {
      const { skills } = await api.listSkills({
        keyword: runtimeName,
        sortBy: 'skill_name',
        page: 1,
        pageSize: exactPageSize,
      });
      this.#offlineMode = false;
      return selectExact(skills);
    } catch (error) {
      const fields = { runtimeName, error: errorMessage(error) };
      log.warn('Failed to resolve market skill from API, trying cache', fields);
      const cached = selectExact(await this.fetchFromCache());
      this.#offlineMode = true;
      if (cached.length === 0) throw error;
      return cached;
    }
  }

  async fetchFromCache(): Promise<MarketSkillRecord[]> {
    return (await this.#deps.cache.getCachedList(Infinity)) ?? [];
  }

  /** Returns the display names of the skills whose runtime name is unique in the market. */
  async resolveDisplayMetadataByRuntimeNames(names: readonly string[]): Promise<DisplayMetadata[]> {
    const distinct = Array.from(new Set(names.map((name) => name.trim()).filter(Boolean)));
    const found = await Promise.all(
      distinct.map(async (runtimeName): Promise<DisplayMetadata[]> => {
        try {
          const [skill, ...others] = await this.findExactByRuntimeName(runtimeName);
          if (!skill || others.length > 0) return [];
          const { name, nameCn } = skill;
          return [{ runtimeName, name, ...(nameCn && { nameCn }) }];
        } catch (error) {
          const fields = { runtimeName, error: errorMessage(error) };
          this.#deps.log.debug('Failed to resolve market Skill display metadata', fields);
          return [];
        }
      }),
    );
    return found.flat();
  }

  /** Returns the industries that show the skill, as far as they are known, and refreshes old answers meanwhile. */
  async getIndustryMetadata(
    skillId: string,
    industry?: MarketContext,
  ): Promise<{ visibleIndustries?: string[] }> {
    const { detail, listVisibleIndustries } = await this.readCachedIndustryMetadata(skillId);
    const visible = detail?.visibleIndustries ?? listVisibleIndustries;
    const age = detail ? this.#deps.now() - detail.fetchedAt : Infinity;
    const isFresh = detail?.visibleIndustries && age >= 0 && age < industryLifetimeMs;
    const isMatch =
      industry !== undefined &&
      (visible?.includes(industry.code) ?? detail?.lookupIndustryCode === industry.code);
    if (!isFresh && (isMatch || !detail?.lookupIndustryCode || visible?.length === 0)) {
      this.metadataRefresh.refreshInBackground(skillId, async () => {
        await this.getDetail(skillId, isMatch ? industry : undefined);
      });
    }
    return visible ? { visibleIndustries: visible } : {};
  }

  async readCachedIndustryMetadata(skillId: string): Promise<IndustryMetadata> {
    const { cache } = this.#deps;
    const known = await cache.getCachedIndustryMetadata(skillId);
    if (known) return known;
    const entry = await cache.getCachedSkill(skillId);
    const detail =
      entry?.item.id === skillId
        ? {
            visibleIndustries: normalizeIndustries(entry.item.visibleIndustries),
            fetchedAt: entry.fetchedAt,
            lookupIndustryCode: entry.lookupIndustryCode,
          }
        : undefined;
    if (detail?.visibleIndustries) return { detail };
    const listed = (await this.fetchFromCache()).find(({ id }) => id === skillId);
    return { detail, listVisibleIndustries: normalizeIndustries(listed?.visibleIndustries) };
  }

  /** Stores each record under all its ids. A failure only means that it is asked for again. */
  async cacheIndustryMetadata(
    records: readonly MarketSkillRecord[],
    readToken: ReadToken,
    industry?: MarketContext,
  ): Promise<void> {
    if (industry && !industry.isCurrent()) return;
    const refresh = this.metadataRefresh;
    const copies = records.flatMap((record) =>
      Array.from(
        new Set([record.id, record.marketResourceId, record.legacySkillId].filter(isPresent)),
        (id) => ({ ...record, id }),
      ),
    );
    const kept = copies.filter(({ id, visibleIndustries }) =>
      visibleIndustries
        ? refresh.accept(id, readToken)
        : industry !== undefined && refresh.canAccept(id, readToken),
    );
    if (kept.length === 0) return;
    const isWanted = (id: string): boolean =>
      (industry?.isCurrent() ?? true) && refresh.canAccept(id, readToken);
    const fetchedAt = this.#deps.now();
    const entries = kept.map((item): [string, CachedDetail<MarketSkillRecord>] => [
      item.id,
      { item, fetchedAt, ...(industry && { lookupIndustryCode: industry.code }) },
    ]);
    try {
      await this.#deps.cache.setCachedSkills(Object.fromEntries(entries), isWanted);
      for (const { id, visibleIndustries } of kept) {
        if (visibleIndustries && isWanted(id)) refresh.markFresh(id, readToken);
      }
    } catch (error) {
      const fields = { ids: kept.map(({ id }) => id), error: errorMessage(error) };
      this.#deps.log.warn('Failed to cache public skill metadata', fields);
    }
  }

  async enrichWithLocalStatus<Skill extends MarketSkillRecord>(
    records: readonly Skill[],
  ): Promise<(Skill & LocalStatus)[]> {
    const installed = await this.#deps.listInstalled();
    const byMarketId = new Map(
      installed.flatMap((skill) => (skill.marketSkillId ? [[skill.marketSkillId, skill]] : [])),
    );
    // A skill of the user's own can have the name of a market skill.
    const byFolder = new Map(
      installed.filter(hasPublicSource).map((skill) => [skill.folderName, skill]),
    );
    return records.map((record) => {
      const { id, marketResourceId, legacySkillId, version } = record;
      const own =
        [id, marketResourceId, legacySkillId]
          .filter(isPresent)
          .map((marketId) => byMarketId.get(marketId))
          .find(isPresent) ?? byFolder.get(id);
      return {
        ...record,
        folderName: own?.folderName ?? record.folderName,
        installed: own !== undefined,
        installedVersion: own?.version,
        // An update needs the id that the market has given the skill.
        isUpdateAvailable:
          !!own?.marketSkillId && !!own.version && compareVersions(version, own.version) > 0,
      };
    });
  }
}

function isPresent<Value>(value: Value): value is NonNullable<Value> {
  return value !== undefined && value !== null && value !== '';
}

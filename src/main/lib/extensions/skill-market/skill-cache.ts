import path from 'node:path';
import {
  type DeploymentEnvironment,
  type DeploymentServices,
  resolveNonProductionEnvironmentStrategy,
} from '#shared/profile/deployments.ts';
import { type CachedDetail, MarketCache } from './cache/market-cache.ts';
import type { MarketSkillRecord } from './market-skill.ts';

/** Keeps the skill market's list and single skills on disk. */
export class SkillCacheManagerImpl extends MarketCache<MarketSkillRecord> {
  getCachedSkill(id: string): Promise<CachedDetail<MarketSkillRecord> | null> {
    return this.getCachedDetail(id);
  }

  /** Stores the skills that `accept` does not reject when the write runs. */
  setCachedSkills(
    entries: Record<string, CachedDetail<MarketSkillRecord>>,
    accept?: (id: string) => boolean,
  ): Promise<void> {
    return this.setCachedDetails(entries, accept);
  }
}

/** Returns the cache file of a market. Each deployment has its own. */
export function resolveMarketCacheFile(
  directory: string,
  kind: 'skills' | 'plugins',
  deployment: { environment: DeploymentEnvironment; services: DeploymentServices | undefined },
): string {
  const { environment, services } = deployment;
  if (!services?.clientMarketApiSource) return path.join(directory, `${kind}.json`);
  const strategy = resolveNonProductionEnvironmentStrategy(environment);
  const scope =
    (services.apiBaseUrl && strategy?.isolation(services.apiBaseUrl).marketScope) || environment;
  const plane = services.extensionMarketBaseUrl ? 'gateway' : 'hub';
  return path.join(directory, `${kind}-${scope}-${plane}.json`);
}

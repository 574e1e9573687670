import * as z from 'zod';
import {
  skillLinksPath,
  skillVersionsPath,
  uploadCredentialsPath,
} from '#shared/extension-market/paths.ts';
import {
  createdShareSchema,
  type SharedSkillRecord,
  sharedSkillSchema,
  type UploadCredentials,
  uploadCredentialsSchema,
  type VersionCheck,
  versionCheckSchema,
} from '#shared/extension-market/market-wire.ts';
import type { MarketListQuery } from '#shared/extension-market/skill-records.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import type { MarketCategory } from '#shared/mcp/market.ts';
import type { HubResourceType } from '#shared/skill-hub/paths.ts';
import {
  convertItems,
  type HubMarketReader,
  type MarketContext,
} from '../skill-hub/hub-market-reader.ts';
import { MarketRequests, type MarketRequestDeps } from './market-requests.ts';
import { type MarketSkillRecord, toMarketSkill } from './market-skill.ts';

/** Whose installations a record belongs to. Missing values are null. */
export interface InstallScopeParts {
  isSignedIn: boolean;
  isCalibrated: boolean;
  openApiBase?: string;
  premiumMarketBase?: string;
  userId?: string;
  organizationId?: string | null;
  teamId?: string | null;
  identityTarget?: string;
}

interface Deps extends MarketRequestDeps {
  getBaseUrl: () => string;
  readInstallScope: () => InstallScopeParts;
  hub: HubMarketReader;
}

const versionBatchSize = 100;

/** Reads the public skill market and shares skills through it. */
export class SkillApiClientImpl extends MarketRequests {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    super(deps);
    this.#deps = deps;
  }

  /** Returns a digest that changes with the market, the account and its organisation. */
  getInstallScope(): string {
    const { isSignedIn, isCalibrated, ...scope } = this.#deps.readInstallScope();
    if (isSignedIn && !isCalibrated) throw new CodedError('SKILL_IDENTITY_NOT_CALIBRATED');
    const parts = [
      this.#deps.getBaseUrl(),
      scope.openApiBase,
      scope.premiumMarketBase,
      scope.userId,
      scope.organizationId,
      scope.teamId,
      scope.identityTarget,
    ];
    return sha256Hex(JSON.stringify(parts.map((part) => part ?? null)));
  }

  async listSkills(
    query: MarketListQuery & { page: number; pageSize: number },
    context?: MarketContext,
  ): Promise<{ skills: MarketSkillRecord[]; totalSize: number }> {
    const { hub, log } = this.#deps;
    const { items, total } = await hub.readPage('skill', query, context);
    return { skills: convertItems(items, toMarketSkill, log), totalSize: total };
  }

  async getSkill(id: string, context?: MarketContext): Promise<MarketSkillRecord> {
    return toMarketSkill(await this.#deps.hub.readDetail('skill', id, context));
  }

  listCategories(type: HubResourceType, context?: MarketContext): Promise<MarketCategory[]> {
    return this.#deps.hub.readCategories(type, context);
  }

  /** Returns the published version of each named skill. */
  async checkSkillVersions(names: readonly string[]): Promise<VersionCheck> {
    const distinct = Array.from(new Set(names.map((name) => name.trim()).filter(Boolean)));
    const result: VersionCheck = { versions: {}, not_found: [] };
    for (let start = 0; start < distinct.length; start += versionBatchSize) {
      const batch = distinct.slice(start, start + versionBatchSize);
      const answer = versionCheckSchema.parse(
        await this.#post(skillVersionsPath, { names: batch }, 'Skill version check'),
      );
      result.versions = { ...result.versions, ...answer.versions };
      result.not_found.push(...answer.not_found);
    }
    return result;
  }

  async getSharedSkillDetail(shareId: string): Promise<SharedSkillRecord> {
    const { log } = this.#deps;
    try {
      const detail = sharedSkillSchema.parse(await this.readShare(skillLinksPath, shareId));
      const { skill_name: skillName, source_type: sourceType, status } = detail;
      const fields = { shareId, skillName, sourceType, status };
      log.info('Shared skill detail fetched successfully', fields);
      return detail;
    } catch (error) {
      log.warn('Failed to fetch shared skill detail', { shareId, error: errorMessage(error) });
      throw error;
    }
  }

  /** Returns the market's record of a share, unchecked. */
  async readShare(path: string, shareId: string): Promise<Record<string, unknown>> {
    const request = { method: 'GET', path: `${path}?share_id=${encodeURIComponent(shareId)}` };
    const answer = await this.fetchWithRetry(() => this.request('Shared skill detail', request));
    return z.record(z.string(), z.unknown()).parse(answer);
  }

  async issueUploadCredentials(): Promise<UploadCredentials> {
    const answer = await this.#post(uploadCredentialsPath, {}, 'Upload credentials');
    return uploadCredentialsSchema.parse(answer);
  }

  /** Shares an uploaded package and returns its link. */
  async createShare(path: string, request: Record<string, unknown>) {
    return createdShareSchema.parse(await this.#post(path, request, 'Share'));
  }

  #post(path: string, json: object, label: string): Promise<unknown> {
    return this.request(label, { method: 'POST', path, json });
  }
}

import { isDeepStrictEqual } from 'node:util';
import * as z from 'zod';
import type { SharedSkillRecord } from '#shared/extension-market/market-wire.ts';
import { CodedError } from '#shared/errors.ts';
import { validateFolderName } from '#shared/skills/skill-records.ts';
import type { MarketContext } from '../../skill-hub/hub-market-reader.ts';
import { validateDownloadUrl } from '../install/download.ts';
import type { MarketSkillRecord } from '../market-skill.ts';

/** What an installation was found to be when it was last asked for. */
export interface ResolvedSkillInstall {
  /** "local" marks a package from the user's own files. */
  source: 'market' | 'share' | 'local';
  skill: MarketSkillRecord;
  downloadUrl: string;
  shareId?: string;
  /** The industry whose market was asked. */
  industry?: string;
}

interface Deps {
  getSkill: (skillId: string, industry?: MarketContext) => Promise<MarketSkillRecord>;
  getSharedSkillDetail: (shareId: string) => Promise<SharedSkillRecord>;
  captureIndustry: (code: string) => MarketContext;
  now: () => number;
}

const resolvedSchema = z.object({
  source: z.enum(['market', 'share', 'local']),
  skill: z.looseObject({ id: z.string().refine(validateFolderName), version: z.string() }),
  downloadUrl: z.string(),
  shareId: z.string().min(1).optional(),
  industry: z.string().optional(),
});

const sourceTypes = ['user', 'marketplace'];

/** Asks the market what an installation would install. Pages only name it. */
export class SkillInstallResolver {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Without a version, the current one is meant. */
  async resolveMarketInstall(
    skillId: string,
    version?: string,
    industry?: string,
  ): Promise<ResolvedSkillInstall> {
    const context = industry === undefined ? undefined : this.#deps.captureIndustry(industry);
    // Others install the skill meanwhile, which does not change it.
    const { installCount: _count, ...skill } = await this.#deps.getSkill(skillId, context);
    context?.assertCurrent();
    if (skill.id !== skillId || !validateFolderName(skill.id)) {
      throw new CodedError('SKILL_MARKET_NOT_FOUND');
    }
    if (version !== undefined && version !== skill.version) {
      throw new CodedError('SKILL_INSTALL_SOURCE_CHANGED');
    }
    const { downloadUrl } = skill;
    validateDownloadUrl(downloadUrl);
    return { source: 'market', skill, downloadUrl, ...(industry !== undefined && { industry }) };
  }

  async resolveSharedInstall(shareId: string, skillId?: string): Promise<ResolvedSkillInstall> {
    const detail = await this.#deps.getSharedSkillDetail(shareId);
    this.validateSharedInstallDetail(shareId, detail);
    if (skillId && detail.skill_id && detail.skill_id !== skillId) {
      throw new CodedError('SKILL_SHARE_UNVERIFIED');
    }
    const downloadUrl = detail.download_url;
    const skill: MarketSkillRecord = {
      id: detail.folder_name,
      marketSkillId: detail.skill_id || undefined,
      name: detail.skill_name || detail.folder_name,
      description: detail.description ?? '',
      descriptionCn: '',
      version: readShareVersion(detail) ?? '',
      author: detail.sharer_name ?? undefined,
      downloadUrl,
      fileHash: detail.file_hash || undefined,
      iconUrl: '',
      tags: [],
    };
    return { source: 'share', skill, downloadUrl, shareId };
  }

  /** Throws unless the share is the requested one and can still be installed. */
  validateSharedInstallDetail(shareId: string, detail: SharedSkillRecord): void {
    const isVerified =
      shareId !== '' &&
      detail.share_id === shareId &&
      detail.status === 'active' &&
      validateFolderName(detail.folder_name) &&
      sourceTypes.includes(detail.source_type ?? '');
    if (!isVerified) throw new CodedError('SKILL_SHARE_UNVERIFIED');
    const { expires_at: expiresAt } = detail;
    if (expiresAt && expiresAt !== '0' && !(Number(expiresAt) > this.#deps.now())) {
      throw new CodedError('SKILL_SHARE_EXPIRED');
    }
    validateDownloadUrl(detail.download_url);
  }

  /** Throws if the market now says anything else than when the user agreed. */
  async revalidateResolvedInstall(resolved: ResolvedSkillInstall): Promise<void> {
    assertResolvedSkillInstall(resolved);
    const { source, shareId, skill, industry } = resolved;
    if (source === 'local') return;
    const current =
      shareId === undefined
        ? await this.resolveMarketInstall(skill.id, skill.version, industry)
        : await this.resolveSharedInstall(shareId, skill.marketSkillId);
    if (!isDeepStrictEqual(current, resolved)) {
      throw new CodedError('SKILL_INSTALL_SOURCE_CHANGED');
    }
  }
}

export function readShareVersion({ skill_version: version }: SharedSkillRecord): string | null {
  return version && version !== '0.0.0' ? version : null;
}

function assertResolvedSkillInstall(resolved: unknown): void {
  if (!resolvedSchema.safeParse(resolved).success) {
    throw new CodedError('SKILL_INSTALL_SOURCE_CHANGED');
  }
}

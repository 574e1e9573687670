import { stat } from 'node:fs/promises';
import {
  type CapabilityContext,
  type CapabilityProvider,
  type CapabilityResult,
  fail,
  succeed,
} from '#main/lib/capabilities/capability.ts';
import { reportChange } from '#main/lib/capabilities/change-reporter.ts';
import { defineCapability } from '#main/lib/capabilities/define-capability.ts';
import { readPage, readText } from '#main/lib/capabilities/request-params.ts';
import { errorCode, errorMessage } from '#shared/errors.ts';
import { validateFolderName } from '#shared/skills/skill-records.ts';
import type { MarketContext } from '../skill-hub/hub-market-reader.ts';
import type { SkillService } from '../skill-management/skill-service.ts';
import { filterExtensionMarketItems } from '../skill-market/industry-visibility.ts';
import type { MarketServiceImpl } from '../skill-market/market-service.ts';
import {
  parseSkillMd,
  readSkillText,
  skillDocumentPath,
  updateSkillMd,
} from '../skills/skill-document.ts';
import { type CallerModeDeps, withCallerSkillMode } from './caller-mode.ts';

interface Deps extends CallerModeDeps {
  skills: () => Pick<
    SkillService,
    'announceChange' | 'deleteUserSkill' | 'getAgentManageableSkills' | 'getInstalledSkillDirectory'
  >;
  market: () => Pick<MarketServiceImpl, 'enrichWithLocalStatus' | 'listPaginated'>;
  /** Returns the guard under which the market is read for an app mode. */
  captureContext: (modeId: string) => MarketContext;
  /** Returns the industry that the user has selected, if there is one. */
  getSelectedIndustry: () => string | undefined;
}

const pageSize = 10;

/** Lets agents browse the skill market, and disable or remove the user's own skills. */
export class SkillCapabilities implements CapabilityProvider {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  register(context: CapabilityContext): void {
    const shared = {
      title: 'devizovev-connector.skills.title',
      owner: 'skills',
      domain: 'resources',
      navigation: {
        type: 'main_view',
        mainView: 'skills',
        breadcrumb: [{ type: 'i18n', key: 'devizovev-connector.skills.title' }],
      },
    } as const;
    context.register(
      defineCapability({
        ...shared,
        pattern: 'nuvikwork.skills',
        description: 'devizovev-connector.skills.desc',
        actions: {
          query: (request) =>
            withCallerSkillMode(request, (id) => this.querySkills(id), this.#deps),
          open: () => succeed('Skills opened.'),
        },
        examples: { query: '查询我的技能' },
      }),
    );
    context.register(
      defineCapability({
        ...shared,
        pattern: 'nuvikwork.skill_market',
        description: 'devizovev-connector.skills.market.desc',
        agentHint: 'query: keyword, category, page',
        actions: {
          query: (request) =>
            withCallerSkillMode(
              request,
              (id) => this.queryMarketSkills(id, request.params),
              this.#deps,
            ),
        },
        examples: { query: '在技能市场中搜索“周报”' },
      }),
    );
    context.register(
      defineCapability({
        ...shared,
        pattern: 'nuvikwork.skills.{folderName}',
        description: 'devizovev-connector.skills.one.desc',
        agentHint: 'only skills with the source "user"',
        actions: {
          disable: ({ pathParams }) => this.disableSkill(pathParams.folderName!),
          remove: ({ pathParams }) => this.removeSkill(pathParams.folderName!),
        },
        examples: { disable: '停用一个技能' },
      }),
    );
  }

  async querySkills(modeId: string): Promise<CapabilityResult> {
    const { userSkills } = await this.#deps.skills().getAgentManageableSkills(modeId);
    return succeed(undefined, {
      skills: userSkills.map(({ folderName, name, description, disabled, source }) => ({
        folderName,
        name,
        description,
        enabled: !disabled,
        source,
      })),
    });
  }

  async queryMarketSkills(
    modeId: string,
    params: Record<string, unknown> = {},
  ): Promise<CapabilityResult> {
    const { market, captureContext, getSelectedIndustry, log } = this.#deps;
    const categories = [params.category].flat().flatMap((category) => readText(category) ?? []);
    const page = readPage(params.page);
    try {
      const query = {
        keyword: readText(params.keyword),
        category: categories.join(',') || undefined,
        sortBy: 'install_count',
        page,
        pageSize,
      };
      const { skills, totalSize } = await market().listPaginated(query, captureContext(modeId));
      const visible = filterExtensionMarketItems(skills, getSelectedIndustry());
      return succeed(undefined, {
        skills: (await market().enrichWithLocalStatus(visible)).map((skill) => ({
          id: skill.id,
          name: skill.name,
          nameCn: skill.nameCn,
          description: skill.description,
          descriptionCn: skill.descriptionCn,
          version: skill.version,
          installed: skill.installed,
          category: skill.category?.code,
          installCount: skill.installCount,
        })),
        totalSize,
        currentPage: page,
        pageSize,
        hasMore: page * pageSize < totalSize,
      });
    } catch (error) {
      const message = errorMessage(error);
      log.warn('Failed to query market skills via Connector', { error: message });
      return fail(`Failed to query market skills: ${message}`);
    }
  }

  /** A document whose frontmatter is invalid stays as it is. */
  disableSkill(folderName: string): Promise<CapabilityResult> {
    return this.#change('Skill disabled', 'Failed to disable skill', folderName, async () => {
      const directory = this.#directoryOf(folderName);
      const text = directory && (await unlessMissing(readSkillText(skillDocumentPath(directory))));
      if (!directory || text === undefined) {
        return fail(`Skill not found in user directory: "${folderName}"`);
      }
      if (parseSkillMd(text).header.disabled) {
        const unchanged = { folderName, action: 'none' };
        return succeed(`Skill "${folderName}" is already disabled`, unchanged);
      }
      await updateSkillMd(directory, { disabled: true });
      this.#deps.skills().announceChange();
      return succeed(`Skill "${folderName}" disabled`, { folderName });
    });
  }

  removeSkill(folderName: string): Promise<CapabilityResult> {
    return this.#change('Skill removed', 'Failed to remove skill', folderName, async () => {
      const directory = this.#directoryOf(folderName);
      // Without this check, the service would remove the organisation's skill of that name.
      const isOwn = directory !== undefined && (await unlessMissing(stat(directory))) !== undefined;
      if (!isOwn) return fail(`Skill not found: "${folderName}"`);
      await this.#deps.skills().deleteUserSkill(folderName);
      return succeed(`Skill "${folderName}" removed`, { folderName });
    });
  }

  #directoryOf(folderName: string): string | undefined {
    if (!validateFolderName(folderName)) return undefined;
    return this.#deps.skills().getInstalledSkillDirectory(folderName);
  }

  #change(
    done: string,
    failure: string,
    folderName: string,
    work: () => Promise<CapabilityResult>,
  ): Promise<CapabilityResult> {
    const describe = (message: string): string => `${failure}: ${message}`;
    return reportChange(this.#deps.log, { done, fields: { folderName }, describe }, work);
  }
}

async function unlessMissing<Result>(reading: Promise<Result>): Promise<Result | undefined> {
  try {
    return await reading;
  } catch (error) {
    if (errorCode(error) === 'ENOENT' || errorCode(error) === 'ENOTDIR') return undefined;
    throw error;
  }
}

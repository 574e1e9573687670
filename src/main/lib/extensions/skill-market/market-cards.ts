import type {
  CategoryDictionary,
  MarketListQuery,
  MarketSkillCard,
  MarketSkillPage,
} from '#shared/extension-market/skill-records.ts';
import type { MarketContext } from '../skill-hub/hub-market-reader.ts';
import type { LocalStatus, MarketServiceImpl } from './market-service.ts';
import type { MarketSkillRecord } from './market-skill.ts';

interface Deps {
  market: MarketServiceImpl;
  captureIndustry: (code: string) => MarketContext;
}

const defaultPageSize = 50;

/** Lists the skills of the market for pages, with what is installed of them. */
export class MarketSkillCards {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async list({ industryCode, ...request }: MarketListQuery): Promise<MarketSkillPage> {
    const { market } = this.#deps;
    const industry = this.#capture(industryCode);
    const query = { page: 1, pageSize: defaultPageSize, ...request };
    const { skills, totalSize, isOffline } = await market.listPaginated(query, industry);
    const cards = (await market.enrichWithLocalStatus(skills)).map(toCard);
    industry?.assertCurrent();
    const { page: currentPage, pageSize } = query;
    return { skills: cards, totalSize, currentPage, pageSize, isOffline };
  }

  async get(skillId: string, industryCode?: string): Promise<MarketSkillCard> {
    const { market } = this.#deps;
    const industry = this.#capture(industryCode);
    const skill = await market.getDetail(skillId, industry);
    const [card] = (await market.enrichWithLocalStatus([skill])).map(toCard);
    industry?.assertCurrent();
    return card!;
  }

  getCategoryDictionary(industryCode?: string): Promise<CategoryDictionary> {
    return this.#deps.market.getCategoryDictionary(this.#capture(industryCode));
  }

  #capture(industryCode: string | undefined): MarketContext | undefined {
    return industryCode ? this.#deps.captureIndustry(industryCode) : undefined;
  }
}

function toCard(skill: MarketSkillRecord & LocalStatus): MarketSkillCard {
  const { id, name, nameCn, description, descriptionCn, version, author, tags, category } = skill;
  return {
    id,
    name,
    nameCn,
    description,
    descriptionCn: descriptionCn || undefined,
    version,
    author,
    iconUrl: skill.iconUrl || undefined,
    tags,
    category,
    installed: skill.installed,
    installedVersion: skill.installedVersion,
    hasUpdate: skill.isUpdateAvailable,
    installFolderName: skill.installed ? skill.folderName : undefined,
  };
}

import * as z from 'zod';

/** A value that the user supplies when installing a connector. Placeholders such as `${KEY}` stand for it. */
export const marketParameterSchema = z.looseObject({
  key: z.string().min(1),
  label: z.string().optional(),
  label_zh: z.string().optional(),
  description: z.string().optional(),
  description_zh: z.string().optional(),
  placeholder: z.string().optional(),
  required: z.boolean().optional(),
  sensitive: z.boolean().optional(),
  omitEmpty: z.boolean().optional(),
  /** Set for the path of a folder on this computer. */
  kind: z.literal('folder').optional().catch(undefined),
});

/** A connector that a market offers. */
export const marketServerSchema = z.looseObject({
  /** The name under which the connector is installed. */
  id: z.string().min(1),
  name: z.string(),
  name_zh: z.string().optional(),
  description: z.string().optional(),
  description_zh: z.string().optional(),
  /** A template of the configuration, which may hold placeholders. */
  defaultConfig: z.looseObject({}),
  defaultEnabled: z.literal(false),
  parameters: z.array(marketParameterSchema).optional(),
  marketId: z.string(),
  marketItemId: z.string(),
  iconUrl: z.string().optional(),
  fallbackIcon: z.string().optional(),
  category: z.string().optional(),
  categoryLabel: z.string().optional(),
  providerName: z.string().optional(),
  installCount: z.number().optional(),
  tags: z.array(z.string()).optional(),
  hiddenInLangs: z.array(z.string()).optional(),
  marketSource: z.enum(['market', 'enterprise']).optional(),
  /** "api" for definitions of the business API. */
  marketDataSource: z.literal('api').optional(),
  marketResourceId: z.string().optional(),
  /** True for an entry of a list that lacks the full definition. */
  catalogSummary: z.literal(true).optional(),
  publicCatalogKind: z.string().optional(),
  installed: z.boolean().optional(),
});

export const marketQuerySchema = z.object({
  keyword: z.string().trim().max(200).optional(),
  category: z.string().max(200).optional(),
  sortBy: z.enum(['comprehensive', 'serverDefault']).optional(),
});

export type MarketParameter = z.infer<typeof marketParameterSchema>;
export type MarketServer = z.infer<typeof marketServerSchema>;
export type MarketQuery = z.infer<typeof marketQuerySchema>;

export interface MarketPage {
  servers: MarketServer[];
  totalSize: number;
  currentPage: number;
  pageSize: number;
  hasMore: boolean;
}

export interface PublicConnectorCatalog extends MarketPage {
  /** The connectors that run as command-line tools. */
  cliCards: CliConnectorCard[];
  source: 'biz' | 'legacy';
}

export interface CliConnectorCard {
  id: string;
  serverKey: string;
  marketResourceId: string;
  name: string;
  name_zh?: string;
  description?: string;
  description_zh?: string;
  iconUrl?: string;
  category?: string;
  installed?: boolean;
}

export interface MarketCategory {
  code: string;
  displayNameI18n: Record<string, string>;
  /** Undefined if the market does not say. */
  itemCount?: number;
}

/** A connector as its own screen shows it. */
export interface PublicConnectorDetail {
  id: string;
  serverKey: string;
  name: string;
  nameZh?: string;
  description?: string;
  descriptionZh?: string;
  iconUrl?: string;
  category?: MarketCategory;
  providerName?: string;
  homepageUrl?: string;
  /** "none", "oauth", "key" and others. */
  authType: string;
  /** Markdown. */
  readme?: string;
  readmeZh?: string;
  /** The values that the user fills in before the connector works. */
  parameters: MarketParameter[];
  installed: boolean;
}

/** A companion skill that could not be installed or removed. */
export interface SkillWarning {
  skillId: string;
  message: string;
}

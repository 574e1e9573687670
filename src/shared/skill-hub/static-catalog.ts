import * as z from 'zod';
import { validItems } from '#shared/valid-items.ts';
import { marketParameterSchema } from '#shared/mcp/market.ts';

const mcpConfigSchema = z.looseObject({
  /** An item without a server name is skipped. */
  serverName: z.string().trim().min(1).optional().catch(undefined),
  config: z.looseObject({ url: z.string().optional(), command: z.string().optional() }).catch({}),
  parameters: z.array(marketParameterSchema).optional(),
  /** The steps of a guided setup. */
  setup: z.looseObject({}).optional(),
});

const itemSchema = z.looseObject({
  id: z.string().min(1),
  /** "mcp" for an MCP server, "skill" for a skill that comes with the connector. */
  type: z.string(),
  /** Whether a skill is installed even if the user did not ask for the connector's skills. */
  required: z.boolean().optional(),
  mcpConfig: mcpConfigSchema.optional(),
});

const connectorSchema = z.looseObject({
  id: z.string().min(1),
  name: z.string(),
  nameZh: z.string().optional(),
  description: z.string().default(''),
  descriptionZh: z.string().optional(),
  iconUrl: z.string().optional(),
  fallbackIcon: z.string().optional(),
  category: z.string().optional(),
  tags: z.array(z.string()).default([]),
  hiddenInLangs: z.array(z.string()).optional(),
  items: z.array(itemSchema),
});

/** The public catalogue of connectors, as a static file. */
export const marketCatalogSchema = z.looseObject({ connectors: validItems(connectorSchema) });

export type MarketCatalog = z.infer<typeof marketCatalogSchema>;
export type CatalogConnector = z.infer<typeof connectorSchema>;
export type CatalogItem = z.infer<typeof itemSchema>;

/** The names of the catalogue's files. */
export const catalogFiles = {
  production: {
    cn: { catalog: 'market.cn.json', metadata: 'market-metadata.cn.json' },
    global: { catalog: 'market.global.json', metadata: 'market-metadata.global.json' },
  },
  test: {
    cn: { catalog: 'market.cn.test.json', metadata: 'market-metadata.cn.test.json' },
    global: { catalog: 'market.global.test.json', metadata: 'market-metadata.global.test.json' },
  },
} as const;

/** The names under which versions before the variants cached the files. */
export const legacyCatalogFiles = { catalog: 'market.json', metadata: 'market-metadata.json' };

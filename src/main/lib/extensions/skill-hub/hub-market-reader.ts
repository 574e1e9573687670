import * as z from 'zod';
import { errorMessage } from '#shared/errors.ts';
import type { MarketListQuery } from '#shared/extension-market/skill-records.ts';
import { isRecord } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { MarketCategory } from '#shared/mcp/market.ts';
import type { HubResourceType } from '#shared/skill-hub/paths.ts';
import type { PublicConnectorMarketContext } from './market-context.ts';
import { buildMarketPath, resolveMarketCategoryWire } from './market-wire.ts';
import type { SkillHubReader } from './skill-hub-reader.ts';

/** The industry that a market is read for. Its guard fails once the selection has changed. */
export type MarketContext = Pick<
  PublicConnectorMarketContext,
  'code' | 'isCurrent' | 'assertCurrent'
>;

type ReadContext = Pick<MarketContext, 'code' | 'assertCurrent'>;

interface Deps {
  createReader: (
    timeoutMs: number,
    appModeId: string | undefined,
    beforeSend?: () => void,
  ) => SkillHubReader;
}

const timeoutMs = 15_000;

const pageSchema = z.looseObject({
  items: z.array(z.unknown()),
  pagination: z
    .looseObject({
      page: z.int().optional(),
      limit: z.int().optional(),
      total: z.int().optional(),
    })
    .optional(),
});

const categoriesSchema = z.looseObject({ items: z.array(z.unknown()) });

/** Converts the items of a list. An invalid one is left out, so that it does not hide the others. */
export function convertItems<Item>(
  items: readonly unknown[],
  convert: (item: unknown) => Item,
  log: Pick<CategoryLogger, 'warn'>,
): Item[] {
  return items.flatMap((item) => {
    try {
      return [convert(item)];
    } catch (error) {
      const id = isRecord(item) ? (item.id ?? item.plugin_id) : undefined;
      log.warn('Ignored an invalid item of the market', { id, error: errorMessage(error) });
      return [];
    }
  });
}

/** Reads the lists and details that the skill hub has for each type of resource. */
export class HubMarketReader {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns the hub's answer as it is. */
  async readList(
    resourceType: HubResourceType,
    query: MarketListQuery & { page: number; pageSize: number },
    context?: ReadContext,
  ): Promise<unknown> {
    const { keyword, category, sortBy, page, pageSize } = query;
    const request = buildMarketPath({
      kind: 'list',
      resourceType,
      legacyQuery: {
        client: 'desktop',
        origin: 'public',
        page,
        limit: pageSize,
        keyword: keyword || undefined,
        category: category || undefined,
        sort_by: sortBy || undefined,
      },
    });
    return this.#reader(context).read(request.path, request.query);
  }

  async readPage(
    resourceType: HubResourceType,
    query: MarketListQuery & { page: number; pageSize: number },
    context?: ReadContext,
  ): Promise<{ items: unknown[]; total: number; page: number; pageSize?: number }> {
    const answer = await this.readList(resourceType, query, context);
    const { items, pagination = {} } = pageSchema.parse(answer);
    return {
      items,
      total: pagination.total ?? items.length,
      page: pagination.page ?? query.page,
      pageSize: pagination.limit,
    };
  }

  async readDetail(
    resourceType: HubResourceType,
    resourceId: string,
    context?: ReadContext,
  ): Promise<unknown> {
    const { path } = buildMarketPath({ kind: 'detail', resourceType, resourceId });
    return this.#reader(context).read(path);
  }

  async readCategories(
    extensionType: HubResourceType,
    context?: ReadContext,
  ): Promise<MarketCategory[]> {
    const { path, query } = buildMarketPath({ kind: 'categories', extensionType });
    const { items } = categoriesSchema.parse(await this.#reader(context).read(path, query));
    return items.flatMap((item) => resolveMarketCategoryWire(item) ?? []);
  }

  #reader(context: ReadContext | undefined): SkillHubReader {
    return this.#deps.createReader(timeoutMs, context?.code, context?.assertCurrent);
  }
}

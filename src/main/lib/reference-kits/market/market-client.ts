import type * as z from 'zod';
import { isPublicWebAddress } from '#platform/sandbox-network/public-address.ts';
import { log, ReferenceKitDataError, type ReferenceKitErrorCode } from '../errors.ts';
import type { ReferenceKitMarketDetail } from '../views.ts';
import { cutText } from '#shared/cut-text.ts';
import {
  type MarketKit,
  marketCategorySchema,
  marketEnvelopeSchema,
  marketKitDetailSchema,
  marketKitSchema,
  marketPageSchema,
  referenceKitMarketPath as MARKET_PATH,
} from '#shared/reference-kits/market.ts';
import {
  type ReferenceKitCategory,
  type ReferenceKitMarketItem,
  type ReferenceKitMarketPage,
} from '#shared/reference-kits/views.ts';
import { referenceKitPageCommandSchema } from '#shared/reference-kits/records.ts';
import {
  type EcommerceResult,
  type FetchEcommerceApi,
  fetchEcommerceApi,
} from './ecommerce-api.ts';

const REFERENCE_KIT_MARKET_PAGE_SIZE = 24;
const REFERENCE_KIT_CATEGORY_PAGE_SIZE = 100;
const MAX_CATEGORY_PAGES = 10;
const maxServerMessageLength = 300;

interface Page<Item> {
  items: Item[];
  page: number;
  pageSize: number;
  total: number;
  hasMore: boolean;
}

interface MarketListRequest {
  page: number;
  query?: string;
  categoryCode?: string;
}

export interface ReferenceKitMarket {
  listCategories(): Promise<ReferenceKitCategory[]>;
  list(request: MarketListRequest): Promise<ReferenceKitMarketPage>;
  getDetail(id: string): Promise<ReferenceKitMarketDetail>;
}

/** Reads the market of reference kits. Every failure is a `ReferenceKitDataError`. */
export const referenceKitMarketClient = createReferenceKitMarket(fetchEcommerceApi);

export function createReferenceKitMarket(fetchApi: FetchEcommerceApi): ReferenceKitMarket {
  const read = async (path: string): Promise<unknown> =>
    unwrapMarketResponse(await fetchApi(path, { method: 'GET' }));
  return {
    async listCategories() {
      const categories: ReferenceKitCategory[] = [];
      for (let number = 1; number <= MAX_CATEGORY_PAGES; number += 1) {
        const query = new URLSearchParams({
          page: String(number),
          page_size: String(REFERENCE_KIT_CATEGORY_PAGE_SIZE),
        });
        const data = await read(`${MARKET_PATH}/categories?${query}`);
        const page = parsePage(data, marketCategorySchema, toCategory, 'categories');
        const { total, pageSize } = page;
        if (readItemCount(data) === 0 && (page.page - 1) * pageSize < total) {
          throw failAs('invalidResponse', 'Reference kit category page is empty before total', {
            page: number,
            total,
          });
        }
        categories.push(...page.items);
        if (!page.hasMore) return categories;
      }
      throw failAs('invalidResponse', 'Reference kit category pagination limit exceeded', {
        limit: MAX_CATEGORY_PAGES,
      });
    },
    async list(request) {
      return parsePage(await read(buildMarketListPath(request)), marketKitSchema, toItem, 'kits');
    },
    async getDetail(id) {
      return parseMarketDetail(await read(`${MARKET_PATH}/${encodeURIComponent(id)}`));
    },
  };
}

/** Returns the content of an answer. */
export function unwrapMarketResponse({ ok, status, data }: EcommerceResult): unknown {
  const envelope = marketEnvelopeSchema.safeParse(data).data;
  const serverMessage = serverErrorMessage(envelope?.msg);
  if (!ok) {
    const code = status === 401 ? 'unauthenticated' : 'unavailable';
    throw new ReferenceKitDataError(code, { serverMessage });
  }
  if (!envelope) throw new ReferenceKitDataError('invalidResponse');
  if (envelope.code !== 'ok') {
    const code = mapServerErrorCode(envelope.code);
    const { request_id: requestId, trace_id: traceId } = envelope;
    const details = { serverCode: envelope.code, code, serverMessage, requestId, traceId };
    throw failAs(code, 'Reference kit market request failed', details, serverMessage);
  }
  if (envelope.data === undefined || envelope.data === null) {
    throw new ReferenceKitDataError('invalidResponse');
  }
  return envelope.data;
}

/** Returns a page without the items that are invalid. */
export function parsePage<Wire, Item>(
  data: unknown,
  itemSchema: z.ZodType<Wire>,
  mapItem: (item: Wire) => Item,
  scope: string,
): Page<Item> {
  const parsed = marketPageSchema.safeParse(data);
  if (!parsed.success) throw new ReferenceKitDataError('invalidResponse', { cause: parsed.error });
  const { items, page, page_size: pageSize, total } = parsed.data;
  const valid = items.flatMap((item, index) => {
    const result = itemSchema.safeParse(item);
    if (result.success) return [mapItem(result.data)];
    const issues = result.error.issues.map(({ path, code }) => `${path.join('.')}: ${code}`);
    log.warn('Discarding invalid reference kit market item', { scope, index, issues });
    return [];
  });
  return { items: valid, page, pageSize, total, hasMore: page * pageSize < total };
}

export function parseMarketDetail(data: unknown): ReferenceKitMarketDetail {
  const parsed = marketKitDetailSchema.safeParse(data);
  if (!parsed.success) throw new ReferenceKitDataError('invalidResponse', { cause: parsed.error });
  const detail = parsed.data;
  return {
    ...toItem(detail),
    version: detail.version,
    createdAt: detail.created_at,
    updatedAt: detail.updated_at,
    ...(detail.author_name && { authorName: detail.author_name }),
    markdown: detail.markdown,
    resources: detail.resources.map((resource) => ({
      url: resource.url,
      fileName: resource.file_name,
      fileType: resource.file_type,
      fileSize: resource.file_size ?? null,
      duration: resource.duration ?? null,
      coverUrl: resource.cover_url ?? null,
    })),
    recommendedPrompt: detail.recommended_prompt ?? '',
    inputSuggestions: detail.input_suggestions ?? [],
  };
}

export function buildMarketListPath(request: MarketListRequest): string {
  const command = referenceKitPageCommandSchema.safeParse({ operation: 'marketList', ...request });
  if (!command.success || command.data.operation !== 'marketList') {
    throw new ReferenceKitDataError('invalidInput');
  }
  const { page, query, categoryCode } = command.data;
  const parameters = new URLSearchParams({
    page: String(page),
    page_size: String(REFERENCE_KIT_MARKET_PAGE_SIZE),
    ...(categoryCode && { category_code: categoryCode }),
    ...(query && { query }),
  });
  return `${MARKET_PATH}?${parameters}`;
}

function toCategory({ code, name, name_en, name_cn }: z.infer<typeof marketCategorySchema>) {
  return { code, name, nameEn: name_en ?? null, nameCn: name_cn ?? null };
}

function toItem({
  id,
  name,
  name_en,
  name_cn,
  description,
  covers,
}: MarketKit): ReferenceKitMarketItem {
  return {
    id,
    name,
    nameEn: name_en ?? null,
    nameCn: name_cn ?? null,
    description,
    covers: covers.filter(isPublicWebAddress),
  };
}

function readItemCount(data: unknown): number {
  return marketPageSchema.parse(data).items.length;
}

/** Returns the code for one of the service. */
function mapServerErrorCode(code: string): ReferenceKitErrorCode {
  switch (code.toLowerCase()) {
    case 'unauthorized':
    case 'unauthenticated':
      return 'unauthenticated';
    case 'not_found':
      return 'notFound';
    case 'invalid_argument':
    case 'invalid_request':
      return 'invalidInput';
    default:
      return 'unavailable';
  }
}

function serverErrorMessage(message: string | undefined): string | undefined {
  const text = message?.replace(/[\s\p{Cc}]+/gu, ' ').trim();
  return text ? cutText(text, maxServerMessageLength) : undefined;
}

function failAs(
  code: ReferenceKitErrorCode,
  message: string,
  details: Record<string, unknown>,
  serverMessage?: string,
): ReferenceKitDataError {
  const failure = new ReferenceKitDataError(code, { serverMessage });
  log.warn(message, details);
  failure.isLogged = true;
  return failure;
}

import {
  fixedToken,
  NuvikWorkApiSession,
  type TokenSource,
  type UnauthorizedContext,
} from '#main/auth/api/api-session.ts';
import { createServiceClient, type ServiceFailure } from '#main/auth/api/service-client.ts';
import { requestDownload } from '#main/lib/extensions/skill-market/install/download.ts';
import type { NetworkFetch } from '#main/lib/network/request-options.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import type { AppCompatibilityReason } from '#shared/apps/compatibility.ts';
import {
  appMarketPaths,
  catalogDetailSchema,
  catalogPageSchema,
  type MarketAppItem,
  marketContextHeader,
  type MarketMetadata,
  metadataAnswerSchema,
  type MetadataRequest,
} from '#shared/apps/market.ts';
import { DeadlineError, withDeadline } from '#shared/async/deadline.ts';
import { CodedError } from '#shared/errors.ts';
import { DEFAULT_MUTABLE_HOST_INTEGRATION_APP_IDS } from '#shared/profile/manifest/nkapp-runtime.ts';
import { isLoopbackHost } from '#shared/loopback-host.ts';
import type * as z from 'zod';
import { APP_MANAGER_ID, defaultPackageLimits } from '../constants.ts';
import { toMarketItem, toReleaseResult } from './market-answers.ts';
import type {
  AppCatalogSource,
  AppPackageDownloader,
  AppRelease,
  AppReleaseResult,
  AppReleaseSource,
  MarketDetail,
  MarketItem,
  MarketPage,
  MarketRequestContext,
} from './market-ports.ts';

/** A failed request to the marketplace. The message is a code if pages have a text for it. */
export class HttpAppMarketplaceSourceError extends CodedError {
  readonly status?: number;

  constructor(message: string, { status, cause }: { status?: number; cause?: unknown } = {}) {
    super('APP_MARKET_FAILED', { message, cause });
    if (status !== undefined) this.status = status;
  }
}

interface Options {
  baseUrl: string;
  context: () => Promise<MarketRequestContext>;
  fetcher: NetworkFetch;
  /** Replaces a rejected token. Without it, the request fails. */
  tokens?: Required<
    Pick<TokenSource, 'recoverAccessTokenFromUnauthorized' | 'getIdentityScopeStatus'>
  >;
  allowInsecureHttp?: boolean;
  sourceId?: string;
  timeoutMs?: number;
  maxResponseBytes?: number;
}

const defaultSourceId = 'dudazozuz-oder';
const pageSize = 24;
const metadataBatchSize = 24;
const downloadTimeoutMs = 15 * 60_000;
/** Parts of the product, which users neither install nor remove. */
const internalAppIds: readonly string[] = [
  APP_MANAGER_ID,
  ...DEFAULT_MUTABLE_HOST_INTEGRATION_APP_IDS,
];

/** Lists the marketplace's applications, finds their releases and downloads them. */
export class HttpAppMarketplaceSource
  implements AppCatalogSource, AppReleaseSource, AppPackageDownloader
{
  readonly #options: Options;
  readonly #baseUrl: string;
  readonly #sourceId: string;
  readonly #timeoutMs: number;
  readonly #maxResponseBytes: number;

  constructor(options: Options) {
    this.#options = options;
    this.#baseUrl = normalizeBaseUrl(options.baseUrl, options.allowInsecureHttp);
    this.#sourceId = options.sourceId ?? defaultSourceId;
    this.#timeoutMs = readPositive(options, 'timeoutMs', 15_000);
    this.#maxResponseBytes = readPositive(options, 'maxResponseBytes', 8 * 1024 ** 2);
  }

  async list({
    query,
    categoryId,
    cursor,
  }: Parameters<AppCatalogSource['list']>[0]): Promise<MarketPage> {
    const context = await this.#options.context();
    const request = {
      ...(query?.trim() && { query: query.trim() }),
      ...(categoryId?.trim() && { categoryId: categoryId.trim() }),
      pageSize,
      ...(cursor !== undefined && { cursor }),
    };
    const page = await this.#post(appMarketPaths.catalog, request, catalogPageSchema, context);
    if (page.marketDisabled) return { categories: [], items: [] };
    const items = page.items.filter(isPublic).map((item) => toMarketItem(item, this.#sourceId));
    return {
      categories: page.categories,
      items: await this.#withCompatibility(items, context),
      ...(typeof page.nextCursor === 'string' && { nextCursor: page.nextCursor }),
    };
  }

  async get(appId: string): Promise<MarketDetail | null> {
    const context = await this.#options.context();
    const request = this.#post(appMarketPaths.detail, { appId }, catalogDetailSchema, context);
    const detail = await request.catch((error: unknown) => {
      if (error instanceof HttpAppMarketplaceSourceError && error.status === 404) return undefined;
      throw error;
    });
    if (!detail?.item || detail.marketDisabled || !isPublic(detail.item)) return null;
    const { description, releaseNotes } = detail;
    const [item] = await this.#withCompatibility(
      [toMarketItem(detail.item, this.#sourceId)],
      context,
    );
    return {
      item: item!,
      ...(typeof description === 'string' && { description }),
      fields: { ...(typeof releaseNotes === 'string' && { releaseNotes }) },
    };
  }

  async queryMetadata(
    apps: readonly MetadataRequest[],
    context?: MarketRequestContext,
    signal?: AbortSignal,
  ): Promise<AppReleaseResult[]> {
    const results = await this.#readMetadata(apps, context, signal);
    return (
      results?.map(toReleaseResult) ??
      apps.map(({ appId }) => ({ appId, status: 'unavailable', reason: 'market-disabled' }))
    );
  }

  query(
    apps: Parameters<AppReleaseSource['query']>[0],
    { signal }: { signal?: AbortSignal } = {},
  ): Promise<AppReleaseResult[]> {
    const requests = apps.map((app) => ({ ...app, intent: 'update' as const }));
    return this.queryMetadata(requests, undefined, signal);
  }

  async download(
    appId: string,
    { archiveSha256, sizeBytes }: Pick<AppRelease, 'archiveSha256' | 'sizeBytes'>,
    { signal, onProgress }: NonNullable<Parameters<AppPackageDownloader['download']>[2]> = {},
  ): Promise<Uint8Array> {
    // Addresses of packages may expire, so the current one is asked for.
    const results = await this.#readMetadata([{ appId, intent: 'install' }], undefined, signal);
    const release = results?.[0]?.release;
    if (release?.archiveSha256 !== archiveSha256 || release.sizeBytes !== sizeBytes) {
      throw new HttpAppMarketplaceSourceError('release-changed');
    }
    if (sizeBytes > defaultPackageLimits.maxArchiveBytes) throw tooLarge();
    const { fetcher } = this.#options;
    const validate = (address: string): URL => this.#validateDownloadUrl(address);
    const fetchArchive = async (limit: AbortSignal): Promise<Uint8Array> => {
      // The host may be foreign, so it gets no token.
      const response = await requestDownload(release.packageUrl, fetcher, limit, validate);
      const { ok, status } = response;
      if (ok) return readBody(response, sizeBytes, onProgress);
      await response.body?.cancel().catch(() => {});
      throw new HttpAppMarketplaceSourceError('NKAPP package download failed', { status });
    };
    const archive = await withDeadline(downloadTimeoutMs, fetchArchive, { signal }).catch(
      (cause: unknown) => {
        if (!(cause instanceof DeadlineError)) throw cause;
        throw new HttpAppMarketplaceSourceError('package-download-timeout', { cause });
      },
    );
    if (sha256Hex(archive) === archiveSha256) return archive;
    throw new HttpAppMarketplaceSourceError('invalid-response');
  }

  /** Refuses to reach programs on this computer, unless the marketplace itself is one of them. */
  #validateDownloadUrl(address: string): URL {
    const url = normalizeDownloadUrl(address, this.#options.allowInsecureHttp);
    const isLocal = isLoopbackHost(url.hostname);
    if (!isLocal || isLoopbackHost(new URL(this.#baseUrl).hostname)) return url;
    throw new HttpAppMarketplaceSourceError('NKAPP package URL is not allowed');
  }

  /** Returns undefined if the marketplace is switched off. */
  async #readMetadata(
    apps: readonly MetadataRequest[],
    given: MarketRequestContext | undefined,
    signal: AbortSignal | undefined,
  ): Promise<MarketMetadata[] | undefined> {
    const context = given ?? (await this.#options.context());
    const { metadata } = appMarketPaths;
    const answer = await this.#post(metadata, { apps }, metadataAnswerSchema, context, signal);
    if (answer.marketDisabled) return undefined;
    if (answer.results.length === apps.length) return answer.results;
    const message = 'NKAPP metadata result count does not match request';
    throw new HttpAppMarketplaceSourceError(message);
  }

  /** Adds why items do not run here. If that cannot be found out, the items stay as they are. */
  async #withCompatibility(
    items: MarketItem[],
    context: MarketRequestContext,
  ): Promise<MarketItem[]> {
    const unclear = items.filter(
      ({ fields: { availability, version } }) =>
        availability.status === 'unavailable' &&
        availability.reasonCode === 'RUNTIME_INCOMPATIBLE' &&
        version !== undefined,
    );
    const reasons = new Map<string, AppCompatibilityReason>();
    try {
      for (let at = 0; at < unclear.length; at += metadataBatchSize) {
        const batch = unclear.slice(at, at + metadataBatchSize);
        const requests = batch.map(({ id }) => ({ appId: id, intent: 'install' as const }));
        const results = await this.queryMetadata(requests, context);
        for (const [index, { status, compatibilityReason, release }] of results.entries()) {
          const { id, fields } = batch[index]!;
          const isSame = status === 'unavailable' && release?.version === fields.version;
          if (isSame && compatibilityReason) reasons.set(id, compatibilityReason);
        }
      }
    } catch {
      return items;
    }
    return items.map((item) => {
      const compatibilityReason = reasons.get(item.id);
      if (!compatibilityReason) return item;
      const availability = { ...item.fields.availability, compatibilityReason };
      return { ...item, fields: { ...item.fields, availability } };
    });
  }

  #post<Answer>(
    path: string,
    json: unknown,
    schema: z.ZodType<Answer>,
    { accessToken, ...context }: MarketRequestContext,
    signal?: AbortSignal,
  ): Promise<Answer> {
    const { fetcher, tokens } = this.#options;
    const maxResponseBytes = this.#maxResponseBytes;
    const source: TokenSource = {
      ...fixedToken(accessToken),
      ...(tokens && {
        recoverAccessTokenFromUnauthorized: (rejected: UnauthorizedContext) =>
          tokens.recoverAccessTokenFromUnauthorized(rejected),
        getIdentityScopeStatus: () => tokens.getIdentityScopeStatus(),
      }),
    };
    const fetchImpl: NetworkFetch = async (url, init) => {
      // The request tells who the user is, which is only for the marketplace.
      const response = await fetcher(url, { ...init, redirect: 'error' });
      const body = await readBody(response, maxResponseBytes);
      const { status, headers } = response;
      return new Response(body.length > 0 ? body : null, { status, headers });
    };
    const service = createServiceClient({
      baseUrl: this.#baseUrl,
      timeoutMs: this.#timeoutMs,
      errorCodes: toSourceError,
      createSession: (config) =>
        new NuvikWorkApiSession({ config, fetchImpl, resolveAuthManager: () => source }),
    });
    const encoded = Buffer.from(JSON.stringify(context)).toString('base64url');
    const headers = { [marketContextHeader]: encoded };
    return service.call({ method: 'POST', path, json, headers, signal }, schema);
  }
}

function isPublic({ appId, presentation }: MarketAppItem): boolean {
  return !internalAppIds.includes(appId) && presentation?.hidden !== true;
}

function toSourceError({ reason, message, status, cause }: ServiceFailure): Error {
  if (cause instanceof HttpAppMarketplaceSourceError) return cause;
  const text = reason === 'signed-out' ? 'apps-auth-required' : message;
  return new HttpAppMarketplaceSourceError(text, { status, cause });
}

function readPositive(
  options: Pick<Options, 'timeoutMs' | 'maxResponseBytes'>,
  name: 'timeoutMs' | 'maxResponseBytes',
  byDefault: number,
): number {
  const value = options[name] ?? byDefault;
  if (Number.isSafeInteger(value) && value > 0) return value;
  throw new RangeError(`Invalid NKAPP marketplace option: ${name}`);
}

function normalizeBaseUrl(address: string, allowInsecureHttp = false): string {
  const url = parseUrl(address, 'Invalid NKAPP marketplace base URL');
  if (!isPlain(url, allowInsecureHttp) || url.search) {
    throw new HttpAppMarketplaceSourceError('NKAPP marketplace base URL is not allowed');
  }
  if (!url.pathname.endsWith('/')) url.pathname += '/';
  return url.href;
}

function normalizeDownloadUrl(address: string, allowInsecureHttp = false): URL {
  const url = parseUrl(address, 'Invalid NKAPP package URL');
  if (isPlain(url, allowInsecureHttp)) return url;
  throw new HttpAppMarketplaceSourceError('NKAPP package URL is not allowed');
}

function parseUrl(address: string, message: string): URL {
  try {
    return new URL(address);
  } catch (cause) {
    throw new HttpAppMarketplaceSourceError(message, { cause });
  }
}

function isPlain({ protocol, username, password, hash }: URL, allowInsecureHttp: boolean): boolean {
  const isAllowed = protocol === 'https:' || (protocol === 'http:' && allowInsecureHttp);
  return isAllowed && !username && !password && !hash;
}

function tooLarge(status?: number): Error {
  const message = 'NKAPP response exceeds size limit';
  return new HttpAppMarketplaceSourceError(message, { ...(status !== undefined && { status }) });
}

/** Returns the whole body. Throws as soon as it is known to have more than `maxBytes`. */
async function readBody(
  response: Response,
  maxBytes: number,
  onProgress?: (receivedBytes: number) => void,
): Promise<Buffer<ArrayBuffer>> {
  const { body, headers, status } = response;
  const declared = headers.get('content-length');
  if (declared !== null && !(/^\d+$/.test(declared) && Number(declared) <= maxBytes)) {
    await body?.cancel().catch(() => {});
    throw tooLarge(status);
  }
  const chunks: Uint8Array[] = [];
  let total = 0;
  // Leaving the loop early cancels the body.
  for await (const chunk of body ?? []) {
    total += chunk.length;
    if (total > maxBytes) throw tooLarge(status);
    chunks.push(chunk);
    if (chunk.length > 0) onProgress?.(total);
  }
  return Buffer.concat(chunks, total);
}

import type * as z from 'zod';
import {
  type AppMarketCategory,
  appMarketPaths,
  type MarketAppItem,
  type MarketContext,
  marketContextHeader,
  marketContextSchema,
  type MarketMetadata,
  marketQuerySchemas,
  type MetadataRequest,
} from '#shared/apps/market.ts';
import { compareRuntimeVersions } from '#shared/apps/versions.ts';
import { parseJson } from '#shared/json.ts';
import { OPEN_PLATFORM_NKAPP_JWKS_PATH } from '#shared/profile/manifest/nkapp-runtime.ts';
import { featureOrigins } from '#shared/profile/origins.ts';
import { HttpError, json, type Reply, type Route, zipArchive } from '../core/call.ts';
import type { Accounts } from '../sign-in/accounts.ts';
import { type AppRelease, AppReleases } from './app-releases.ts';
import { AppSigningKeys } from './signing-keys.ts';

/** Applications that the market lists, and users install through the open platform. */
export interface PlatformListings {
  items: MarketAppItem[];
  /** The packages that are offered there only. */
  packageIds: string[];
}

interface Options {
  accounts: Pick<Accounts, 'route'>;
  folder: string;
  readPlatform: () => PlatformListings;
}

/** The names of the categories in `listing.json`. Any other is called what it is there. */
const categoryNames: Readonly<Record<string, AppMarketCategory['displayNameI18n']>> = {
  communication: { en: 'Communication', zh: '沟通' },
  data: { en: 'Data', zh: '数据' },
  finance: { en: 'Finance', zh: '财务' },
  people: { en: 'People', zh: '人事' },
  productivity: { en: 'Productivity', zh: '效率' },
  sales: { en: 'Sales', zh: '销售' },
};

const origins = [featureOrigins.appUpdates];
const packagePath = '/packages';
const maxIconBytes = 64 * 1024;
const iconTypes: Readonly<Record<string, string>> = {
  svg: 'image/svg+xml',
  png: 'image/png',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  webp: 'image/webp',
};

/** The marketplace of applications. It offers those in `resources/apps` and in the folder `apps` of the state folder. */
export class AppMarket {
  readonly keys: AppSigningKeys;
  readonly #accounts: Options['accounts'];
  readonly releases: AppReleases;
  readonly #readPlatform: () => PlatformListings;

  constructor({ accounts, folder, readPlatform }: Options) {
    this.#accounts = accounts;
    this.#readPlatform = readPlatform;
    this.keys = new AppSigningKeys(folder);
    this.releases = new AppReleases({ folder, keys: this.keys });
  }

  get routes(): Route[] {
    const { catalog, detail, metadata } = appMarketPaths;
    return [
      this.#route(catalog, marketQuerySchemas.catalog, (request, context) =>
        this.#listItems(request, context),
      ),
      this.#route(detail, marketQuerySchemas.detail, ({ appId }, context) => {
        const release = this.#findOffered(appId);
        const other = this.#readPlatform().items.find((item) => item.appId === appId);
        if (other) return json({ marketDisabled: false, item: other, description: other.summary });
        if (!release) return json({ code: 'not_found' }, 404);
        const { description, releaseNotes } = release.listing;
        return json({
          marketDisabled: false,
          item: toItem(release, context),
          description: description?.[languageOf(context)] ?? null,
          releaseNotes: releaseNotes?.[languageOf(context)] ?? null,
        });
      }),
      this.#route(metadata, marketQuerySchemas.metadata, ({ apps }, context) =>
        json({
          marketDisabled: false,
          results: apps.map((request) => this.#findRelease(request, context)),
        }),
      ),
      {
        method: 'GET',
        path: `${packagePath}/:file`,
        origins,
        handle: (call) => this.#serve(call.params.file),
      },
      {
        method: 'GET',
        path: OPEN_PLATFORM_NKAPP_JWKS_PATH,
        handle: () => json(this.keys.directory),
      },
    ];
  }

  #route<Request>(
    path: string,
    schema: z.ZodType<Request>,
    answer: (request: Request, context: MarketContext) => Reply,
  ): Route {
    const route = this.#accounts.route('POST', `/${path}`, (_access, { headers, body }) => {
      const header = Buffer.from(String(headers[marketContextHeader]), 'base64url').toString();
      const context = marketContextSchema.safeParse(parseJson(header));
      const request = schema.safeParse(parseJson(body.toString()));
      const error = context.error ?? request.error;
      if (!context.success || !request.success) {
        throw new HttpError('INVALID_REQUEST', json({ error: error?.message }, 400));
      }
      return answer(request.data, context.data);
    });
    return { ...route, origins };
  }

  #listItems(
    { query = '', categoryId, pageSize, cursor }: z.infer<typeof marketQuerySchemas.catalog>,
    context: MarketContext,
  ): Reply {
    const wanted = query.toLowerCase();
    const platform = this.#readPlatform();
    const releases = this.releases
      .list()
      .filter(({ manifest }) => !platform.packageIds.includes(manifest.id));
    const items = releases
      .filter(({ listing }) => !categoryId || listing.categoryIds.includes(categoryId))
      .map((release) => toItem(release, context))
      .concat(categoryId ? [] : platform.items)
      .filter(({ name, summary }) => `${name}\n${summary}`.toLowerCase().includes(wanted))
      .toSorted((a, b) => (a.appId < b.appId ? -1 : 1));
    // The cursor is the id of the last item, so that a new application does not shift the next page.
    const rest = cursor ? items.filter(({ appId }) => appId > cursor) : items;
    const page = rest.slice(0, pageSize);
    const nextCursor = rest.length > pageSize ? page.at(-1)?.appId : null;
    return json({
      marketDisabled: false,
      categories: listCategories(releases),
      items: page,
      nextCursor,
    });
  }

  /** A package of the open platform is installed only there, where the user decides about its access first. */
  #findOffered(appId: string): AppRelease | undefined {
    const isElsewhere = this.#readPlatform().packageIds.includes(appId);
    return isElsewhere ? undefined : this.releases.find(appId);
  }

  #findRelease(request: MetadataRequest, context: MarketContext): MarketMetadata {
    const { appId } = request;
    const release = this.#findOffered(appId);
    const unavailable = { appId, status: 'unavailable' };
    if (!release) return { ...unavailable, reasonCode: 'NOT_FOUND' };
    const { manifest, archive, archiveSha256, rawManifest, toolPageServers, listing } = release;
    const answer = {
      appId,
      release: {
        releaseId: `${manifest.version}-${archiveSha256.slice(0, 12)}`,
        version: manifest.version,
        archiveSha256,
        sizeBytes: archive.length,
        nkappRawMeta: rawManifest,
        toolPageServers,
        notes: listing.releaseNotes?.[languageOf(context)] ?? null,
        packageUrl: `${featureOrigins.appUpdates}${packagePath}/${archiveSha256}.nkapp`,
      },
    };
    const compatibilityCode = findIncompatibility(release, context);
    if (compatibilityCode) {
      return { ...unavailable, ...answer, reasonCode: 'RUNTIME_INCOMPATIBLE', compatibilityCode };
    }
    if (request.intent === 'install') return { ...answer, status: 'available' };
    const { installed } = request;
    const recognized = this.releases.hasReleased(appId, installed);
    const baselineEvidence = { ...installed, recognized };
    if (!recognized) {
      return { ...unavailable, reasonCode: 'BASELINE_UNVERIFIED', baselineEvidence };
    }
    const isNewer = compareRuntimeVersions(manifest.version, installed.version) > 0;
    if (!isNewer) return { ...unavailable, reasonCode: 'NO_RELEASE', baselineEvidence };
    return { ...answer, status: 'available', baselineEvidence };
  }

  /** The address names the digest, so an archive that has changed is never served under an old address. */
  #serve(file: string | undefined): Reply {
    const found = this.releases.list().find((one) => file === `${one.archiveSha256}.nkapp`);
    return found ? zipArchive(found.archive) : json({ code: 'not_found' }, 404);
  }
}

/** Returns the categories in which users find an application. */
function listCategories(releases: readonly AppRelease[]): AppMarketCategory[] {
  const shown = releases.filter(({ manifest }) => manifest.presentation?.hidden !== true);
  const codes = new Set(shown.flatMap(({ listing }) => listing.categoryIds));
  return [...codes]
    .toSorted()
    .map((code) => ({ code, displayNameI18n: categoryNames[code] ?? {} }));
}

function toItem(release: AppRelease, context: MarketContext): MarketAppItem {
  const { manifest, listing, archive } = release;
  const language = languageOf(context);
  const isCompatible = !findIncompatibility(release, context);
  return {
    appId: manifest.id,
    name: manifest.displayName?.[language] ?? manifest.name,
    summary: listing.summary?.[language] ?? manifest.description,
    iconUrl: toIconUrl(release),
    publisher: { name: manifest.author },
    categoryIds: listing.categoryIds,
    presentation: manifest.presentation,
    displayVersion: manifest.version,
    sizeBytes: archive.length,
    availability: isCompatible
      ? { status: 'available', reasonCode: null }
      : { status: 'unavailable', reasonCode: 'RUNTIME_INCOMPATIBLE' },
  };
}

function toIconUrl({ manifest, icon }: AppRelease): string | null {
  const type = iconTypes[manifest.icon?.split('.').at(-1)?.toLowerCase() ?? ''];
  if (!icon || !type || icon.length > maxIconBytes) return null;
  return `data:${type};base64,${Buffer.from(icon).toString('base64')}`;
}

function findIncompatibility({ manifest }: AppRelease, { client }: MarketContext) {
  if (!client.manifestVersions.includes(manifest.manifestVersion)) {
    return 'RUNTIME_MANIFEST_UNSUPPORTED';
  }
  const isTooOld = compareRuntimeVersions(client.runtimeVersion, manifest.runtime.minVersion) < 0;
  return isTooOld ? 'RUNTIME_VERSION_UNSUPPORTED' : undefined;
}

function languageOf({ client }: MarketContext): 'en' | 'zh' {
  return client.locale === 'en-US' ? 'en' : 'zh';
}

import type { AppCompatibilityReason } from '#shared/apps/compatibility.ts';
import type {
  AppMarketCategory,
  InstalledRelease,
  MarketAppItem,
  MarketContext,
  MarketMetadata,
  MetadataRequest,
} from '#shared/apps/market.ts';

/** Says for whom and for which build a request is made. */
export interface MarketRequestContext extends MarketContext {
  accessToken: string;
}

/** An application on offer. */
export interface MarketItem {
  type: 'app';
  id: string;
  sourceId: string;
  name: string;
  summary: string;
  iconUrl?: string;
  publisher: { name: string };
  categoryIds: string[];
  fields: {
    presentation?: MarketAppItem['presentation'];
    version?: string;
    sizeBytes?: number;
    availability: {
      status: string;
      reasonCode?: string | null;
      compatibilityReason?: AppCompatibilityReason;
    };
  };
}

export interface MarketDetail {
  item: MarketItem;
  description?: string;
  fields: { releaseNotes?: string };
}

export interface MarketPage {
  /** Those of the whole marketplace, not only of this page. */
  categories: AppMarketCategory[];
  items: MarketItem[];
  nextCursor?: string;
}

export interface AppCatalogSource {
  list(request: { query?: string; categoryId?: string; cursor?: string }): Promise<MarketPage>;
  /** Returns null if the marketplace does not offer the application. */
  get(appId: string): Promise<MarketDetail | null>;
}

/** A release that can be installed. */
export interface AppRelease {
  releaseId?: string;
  version: string;
  archiveSha256: string;
  sizeBytes: number;
  /** The manifest as it stands in the package. */
  nkappRawMeta: Record<string, unknown>;
  toolPageServers?: readonly string[];
  notes?: string;
}

export type ReleaseReason =
  | 'app-incompatible'
  | 'invalid-response'
  | 'market-disabled'
  | 'no-release'
  | 'not-found'
  | 'source-unavailable'
  | 'source-unverified';

/** The marketplace's answer for one application. */
export interface AppReleaseResult {
  appId: string;
  status: string;
  /** Why there is no release to install. */
  reason?: ReleaseReason;
  compatibilityReason?: AppCompatibilityReason;
  release?: AppRelease;
  /** Whether the marketplace knows the installed package. */
  baselineEvidence?: MarketMetadata['baselineEvidence'];
}

export interface AppReleaseSource {
  /** Returns one result for each application, in the same order. */
  queryMetadata(
    apps: readonly MetadataRequest[],
    context?: MarketRequestContext,
    signal?: AbortSignal,
  ): Promise<AppReleaseResult[]>;
  /** Asks for updates of installed applications. */
  query(
    apps: readonly { appId: string; installed: InstalledRelease }[],
    options?: { signal?: AbortSignal },
  ): Promise<AppReleaseResult[]>;
}

export interface AppPackageDownloader {
  /** Returns the archive of the release. Throws "release-changed" if the marketplace offers another one by now. */
  download(
    appId: string,
    release: Pick<AppRelease, 'archiveSha256' | 'sizeBytes'>,
    options?: { signal?: AbortSignal; onProgress?: (receivedBytes: number) => void },
  ): Promise<Uint8Array>;
}

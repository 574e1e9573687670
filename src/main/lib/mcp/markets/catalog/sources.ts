import { createHash } from 'node:crypto';
import path from 'node:path';
import { fileURLToPath } from 'node:url';
import { errorCode, errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { legacyCatalogFiles } from '#shared/skill-hub/static-catalog.ts';
import type { McpMarketDistribution } from './distribution.ts';
import { parseCatalog, parseMetadata } from './documents.ts';

export type MarketDocument = 'catalog' | 'metadata';

interface SourceFields {
  /** Where the fetched document is stored. For a local file, the file itself. */
  cachePath: string;
  /** The cache path under the legacy name. */
  fallbackCachePath?: string;
  /** Whether a setting names the source. */
  isOverride: boolean;
}

export type MarketSource = SourceFields &
  ({ type: 'remote'; url: string } | { type: 'localFile'; filePath: string });

interface Deps {
  distribution: () => McpMarketDistribution;
  /** Returns a setting of the device file, else of the process, without surrounding white space. */
  readVariable: (name: string) => string | undefined;
  cachePath: (fileName: string) => string;
  homeDirectory: () => string;
  readFile: (file: string) => Promise<string>;
  log: Pick<CategoryLogger, 'warn'>;
}

const documents = {
  catalog: {
    envKey: 'NUVIKWORK_MCP_MARKET_CATALOG',
    label: 'catalog',
    cacheName: 'market',
    parse: parseCatalog,
  },
  metadata: {
    envKey: 'NUVIKWORK_MCP_MARKET_METADATA',
    label: 'metadata',
    cacheName: 'market-metadata',
    parse: parseMetadata,
  },
};

/** Decides where the static catalogue and its metadata come from. Two settings can replace them. */
export class MarketSources {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  getMarketCatalogSource(): MarketSource {
    return this.#getConfiguredSource('catalog');
  }

  /** Returns the configured source, or the default one if the local file is missing or invalid. */
  getEffectiveMarketCatalogSource(reason: string): Promise<MarketSource> {
    return this.#getEffectiveSource('catalog', reason);
  }

  getEffectiveMarketMetadataSource(reason: string): Promise<MarketSource> {
    return this.#getEffectiveSource('metadata', reason);
  }

  /** Returns the path that a setting names, or null if it is not one. */
  resolveLocalMarketJsonPath(value: string, envKey: string, label: string): string | null {
    const { log, homeDirectory } = this.#deps;
    if (/^file:\/\//i.test(value)) {
      try {
        return fileURLToPath(value);
      } catch (error) {
        const fields = { envKey, error: errorMessage(error) };
        log.warn(`Invalid MCP market ${label} file URL, using default`, fields);
        return null;
      }
    }
    if (/^[a-z][a-z\d+.-]*:\/\//i.test(value)) {
      log.warn(`Unsupported MCP market ${label} override protocol, using default`, { envKey });
      return null;
    }
    if (value === '~') return homeDirectory();
    if (value.startsWith('~/')) return path.join(homeDirectory(), value.slice(2));
    return path.resolve(value);
  }

  #getDefaultSource(
    document: MarketDocument,
    { allowLegacyFallback = true }: { allowLegacyFallback?: boolean } = {},
  ): MarketSource {
    const { distribution, cachePath } = this.#deps;
    const current = distribution();
    const isCatalog = document === 'catalog';
    return {
      type: 'remote',
      url: isCatalog ? current.catalogUrl : current.metadataUrl,
      cachePath: cachePath(isCatalog ? current.catalogFileName : current.metadataFileName),
      isOverride: false,
      ...(allowLegacyFallback &&
        current.allowLegacyFallback && {
          fallbackCachePath: cachePath(legacyCatalogFiles[document]),
        }),
    };
  }

  #getConfiguredSource(document: MarketDocument): MarketSource {
    const { envKey, label, cacheName } = documents[document];
    const value = this.#deps.readVariable(envKey);
    if (!value) return this.#getDefaultSource(document);
    if (/^https?:\/\//i.test(value)) {
      const hash = createHash('md5').update(value).digest('hex').slice(0, 12);
      const cachePath = this.#deps.cachePath(`${cacheName}.${hash}.json`);
      return { type: 'remote', url: value, cachePath, isOverride: true };
    }
    const filePath = this.resolveLocalMarketJsonPath(value, envKey, label);
    return filePath
      ? { type: 'localFile', filePath, cachePath: filePath, isOverride: true }
      : this.#getDefaultSource(document, { allowLegacyFallback: false });
  }

  async #getEffectiveSource(document: MarketDocument, reason: string): Promise<MarketSource> {
    const source = this.#getConfiguredSource(document);
    if (source.type === 'remote') return source;
    const { envKey, label, parse } = documents[document];
    const { filePath } = source;
    let problem = 'is invalid';
    try {
      if (parse(await this.#deps.readFile(filePath))) return source;
    } catch (error) {
      if (errorCode(error) === 'ENOENT') problem = 'does not exist';
    }
    this.#deps.log.warn(`Local Market MCP ${label} file ${problem}, using default`, {
      reason,
      envKey,
      filePath,
    });
    return this.#getDefaultSource(document, { allowLegacyFallback: false });
  }
}

import type { StandardWebManifest } from './manifest.ts';
import { coversOrigin, parseOrigin, type StandardOrigin } from './origin.ts';
import {
  compileUrlPattern,
  extractResourceId,
  matchesPattern,
  patternsOverlap,
  type UrlPattern,
} from './url-pattern.ts';

export type StandardWebMatch =
  | { type: 'unmatched' }
  | {
      type: 'matched';
      appId: string;
      resourceId: string | undefined;
      open: StandardWebManifest['open'];
    };

interface CompiledApp {
  manifest: StandardWebManifest;
  origins: StandardOrigin[];
  patterns: UrlPattern[];
}

const resourceParameter = 'id';

/** Finds the app that a URL belongs to. */
export class StandardAppMatcher {
  readonly #apps = new Map<string, CompiledApp>();

  /** Throws if a manifest is invalid, or if two apps claim the same URLs. */
  constructor(
    manifests: readonly StandardWebManifest[],
    appIds: readonly string[],
    localOrigins: readonly string[] = [],
  ) {
    for (const [index, manifest] of manifests.entries()) {
      const appId = appIds[index];
      if (!appId || manifest.appId !== appId || this.#apps.has(appId)) {
        throw new Error(`Invalid or duplicate Standard App id: ${manifest.appId}`);
      }
      this.#apps.set(appId, this.#compile(manifest, localOrigins));
    }
  }

  matchUrl(url: string): StandardWebMatch {
    const parsed = URL.parse(url);
    if (!parsed) return { type: 'unmatched' };
    for (const [appId, { manifest, patterns }] of this.#apps) {
      if (!patterns.some((pattern) => matchesPattern(parsed, pattern))) continue;
      const resourceId = extractResourceId(parsed, patterns, resourceParameter);
      return { type: 'matched', appId, resourceId, open: manifest.open };
    }
    return { type: 'unmatched' };
  }

  matchesAppOrigin(appId: string, url: string): boolean {
    const parsed = URL.parse(url);
    const app = this.#apps.get(appId);
    if (!parsed || !app) return false;
    return app.origins.some((origin) => coversOrigin(origin, parsed));
  }

  #compile(manifest: StandardWebManifest, localOrigins: readonly string[]): CompiledApp {
    const { appId, allowedOrigins, urlPatterns } = manifest;
    const origins = allowedOrigins.map((origin) => parseOrigin(origin, localOrigins));
    const patterns = urlPatterns.map((pattern) => compileUrlPattern(pattern, localOrigins));
    for (const pattern of patterns) {
      if (!origins.some((origin) => coversOrigin(origin, pattern.origin))) {
        throw new Error(`A URL pattern of ${appId} is outside its allowed origins`);
      }
      for (const [otherId, other] of this.#apps) {
        if (other.patterns.some((claimed) => patternsOverlap(claimed, pattern))) {
          throw new Error(`The URL patterns of ${appId} and ${otherId} overlap`);
        }
      }
    }
    return { manifest, origins, patterns };
  }
}

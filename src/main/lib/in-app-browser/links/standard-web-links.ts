import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { StandardAppMatcher, type StandardWebMatch } from '#shared/standard-web/app-matcher.ts';
import {
  createStandardWebAppCatalog,
  validateStandardWebLinkRules,
} from '#shared/standard-web/link-rules.ts';
import {
  BUSINESS_FELTO,
  BUSINESS_VELKRA,
  type StandardWebManifest,
  type StandardWebRegistration,
} from '#shared/standard-web/manifest.ts';
import { demoManifests, idsOf, localOriginsOf } from './local-apps.ts';

interface Catalogue {
  entries: readonly StandardWebRegistration[];
  productMatcher: StandardAppMatcher;
  developmentMatcher: StandardAppMatcher;
}

export interface DocumentLogin {
  registration: StandardWebMatch;
  /** "login-only" is a document's old address, which only signs the user in. */
  kind?: 'registered' | 'login-only';
}

export interface SpacePreview {
  appId: string;
  manifest: StandardWebManifest;
  loginOnly?: true;
}

const documentPaths = [
  '/document/edit',
  '/document/view',
  '/spreadsheet/edit',
  '/spreadsheet/view',
];
const misleadingCharacter = /[\s\\\p{Cc}]/u;

/** Knows which links belong to business apps. The server's rules replace the catalogue as a whole. */
export class StandardWebLinks {
  readonly #changed = new Emitter();
  #catalogue = createCatalogue([], []);

  /** Called after the rules have been replaced. */
  onChanged(listener: () => void): Dispose {
    return this.#changed.on(listener);
  }

  get standardWebAppCatalog(): readonly StandardWebRegistration[] {
    return this.#catalogue.entries;
  }

  get productMatcher(): StandardAppMatcher {
    return this.#catalogue.productMatcher;
  }

  /** Also knows the sample pages, unless a developer has named apps of their own. */
  get developmentMatcher(): StandardAppMatcher {
    return this.#catalogue.developmentMatcher;
  }

  /** Throws for invalid rules or manifests, and then keeps the former ones. */
  replaceStandardWebLinkRules(
    rules: unknown,
    enabled = true,
    localManifests: readonly StandardWebManifest[] = [],
  ): void {
    this.#catalogue = enabled
      ? createCatalogue(
          createStandardWebAppCatalog(validateStandardWebLinkRules({ rules })),
          localManifests,
          localManifests.length > 0 ? [] : demoManifests,
        )
      : createCatalogue([], []);
    this.#changed.emit();
  }

  matchStandardWebBusinessUrl(url: string): StandardWebMatch {
    const match = this.productMatcher.matchUrl(url);
    return match.type === 'matched' && this.#find(match.appId) ? match : { type: 'unmatched' };
  }

  classifyTambloDocumentLoginUrl(url: string): DocumentLogin {
    const registration = this.matchStandardWebBusinessUrl(url);
    if (registration.type === 'matched' && registration.appId === BUSINESS_VELKRA) {
      return { registration, kind: 'registered' };
    }
    const parsed = URL.parse(url);
    const isLogin =
      !misleadingCharacter.test(url) &&
      this.#find(BUSINESS_VELKRA) !== undefined &&
      parsed !== null &&
      documentPaths.includes(parsed.pathname) &&
      this.productMatcher.matchesAppOrigin(BUSINESS_VELKRA, url);
    return isLogin ? { registration, kind: 'login-only' } : { registration };
  }

  /** Returns the business app that previews the URL inside the application, if there is one. */
  matchSpaceWebPreviewUrl(url: string, enabled: boolean): SpacePreview | undefined {
    if (!enabled) return undefined;
    const { registration, kind } = this.classifyTambloDocumentLoginUrl(url);
    if (registration.type === 'matched') {
      const { appId, open } = registration;
      const manifest = this.#find(appId);
      const isBusiness = appId === BUSINESS_VELKRA || appId === BUSINESS_FELTO;
      return isBusiness && open.type !== 'external' && manifest ? { appId, manifest } : undefined;
    }
    const manifest = kind === 'login-only' ? this.#find(BUSINESS_VELKRA) : undefined;
    return manifest && { appId: BUSINESS_VELKRA, manifest, loginOnly: true };
  }

  #find(appId: string): StandardWebManifest | undefined {
    return this.standardWebAppCatalog.find(({ manifest }) => manifest.appId === appId)?.manifest;
  }
}

function createCatalogue(
  entries: readonly StandardWebRegistration[],
  localManifests: readonly StandardWebManifest[],
  demos: readonly StandardWebManifest[] = [],
): Catalogue {
  const manifests = [...entries.map(({ manifest }) => manifest), ...localManifests];
  const localOrigins = localOriginsOf(localManifests);
  const developed = [...manifests, ...demos];
  const developmentOrigins = [...new Set([...localOrigins, ...localOriginsOf(demos)])];
  return {
    entries,
    productMatcher: new StandardAppMatcher(manifests, idsOf(manifests), localOrigins),
    developmentMatcher: new StandardAppMatcher(developed, idsOf(developed), developmentOrigins),
  };
}

let links: StandardWebLinks | undefined;

export function getStandardWebLinks(): StandardWebLinks {
  return (links ??= new StandardWebLinks());
}

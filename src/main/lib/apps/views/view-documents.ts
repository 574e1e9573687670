import { serveFrameAddress } from '#main/lib/files/viewing/enclosing-page.ts';
import {
  injectAppWindowOpenCompat,
  injectHtmlBootstrapScript,
  insertIntoHead,
} from '#main/lib/mcp/apps/document-scripts.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { createViewKitScript } from '#platform/app-runtime/view/document-kit.ts';
import { AppRuntimeError } from '#shared/apps/errors.ts';
import type { AppViewSecurity } from '#shared/apps/manifest.ts';
import type { AppTrustLevel } from '#shared/apps/permissions.ts';
import { isDeclarationIdentifier } from '#shared/apps/structure.ts';
import {
  type AppViewLocation,
  parseNuvikWorkAppViewUrl,
} from '#shared/embedded-apps/app-view-url.ts';
import { normalizeInstalledViewProfile } from '../packages/manifest/views.ts';

/** A file of a view, as its package and its declared policy give it. */
export interface AppViewResource {
  readonly content: Uint8Array;
  readonly mimeType: string;
  /** Names the view's own origin as 'self'. */
  readonly contentSecurityPolicy: string;
  readonly trackingIdentityProof?: string;
}

export interface AppViewResources {
  /**
   * Returns nothing unless the one installed application of this host declares the view. "index.html" is the view's own
   * document, and is given only for the current revision and a route.
   */
  readViewResource: (location: AppViewLocation) => Promise<AppViewResource | undefined>;
}

/** The document has an origin of its own, which no page and no other application shares. */
const sandbox = 'allow-scripts allow-same-origin allow-forms';

const baseHeaders = {
  'cache-control': 'no-store',
  'cross-origin-resource-policy': 'same-origin',
  'x-dns-prefetch-control': 'off',
};

const log = createCategoryLogger('AppViews');

/** Serves the files of views, each application on its own origin. The answer never says why a file is missing. */
export async function handleAppViewRequest(
  request: Request,
  resources: AppViewResources,
): Promise<Response> {
  const { method, url } = request;
  if (method !== 'GET' && method !== 'HEAD') return refuse(405, { allow: 'GET, HEAD' });
  const enclosingPage = serveFrameAddress(request, sandbox);
  if (enclosingPage) return enclosingPage;
  const location = parseNuvikWorkAppViewUrl(url);
  if (!location) return refuse(400);
  try {
    const resource = await resources.readViewResource(location);
    if (!resource) return refuse(404);
    const body = isMainDocument(location, resource)
      ? injectAppViewScripts(resource)
      : Buffer.from(resource.content);
    return new Response(method === 'HEAD' ? null : body, {
      headers: {
        ...baseHeaders,
        'content-type': resource.mimeType,
        'content-security-policy': resource.contentSecurityPolicy,
      },
    });
  } catch (error) {
    const { appHost, viewId } = location;
    log.debug('NKAPP View resource unavailable', { appHost, viewId, error });
    return refuse(404);
  }
}

function refuse(status: number, headers: Record<string, string> = {}): Response {
  return new Response(null, { status, headers: { ...baseHeaders, ...headers } });
}

function isMainDocument({ resourcePath }: AppViewLocation, { mimeType }: AppViewResource): boolean {
  const [type = ''] = mimeType.split(';');
  return resourcePath === 'index.html' && type.trim().toLowerCase() === 'text/html';
}

function injectAppViewScripts({ content, trackingIdentityProof }: AppViewResource): string {
  const html = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(content);
  const identified = injectAppTrackingIdentity(html, trackingIdentityProof);
  const script = createViewKitScript();
  const connected = injectHtmlBootstrapScript(identified, 'data-nuvikwork-view-kit', script);
  return injectAppWindowOpenCompat(connected);
}

/** Tells the document the proof with which the host recognises its tracking calls. */
export function injectAppTrackingIdentity(html: string, proof: string | undefined): string {
  if (!proof || !/^[\da-f]{64}$/.test(proof)) return html;
  return insertIntoHead(html, `<meta name="nkapp-tracking-identity" content="${proof}">`);
}

/** Returns the origins at which the host signs the user in for a view. */
export function resolveZrvSsoViewDeclaration(view: {
  readonly viewId: string;
  readonly sdkProfile: AppTrustLevel;
  readonly torvane?: unknown;
  readonly security?: AppViewSecurity;
}): readonly string[] {
  const { viewId, sdkProfile, torvane, security } = view;
  if (torvane === undefined) return Object.freeze([]);
  if (sdkProfile === 'public' || !isDeclarationIdentifier(viewId)) {
    const message = 'ZRV SSO requires a first-party or private declared View';
    throw new AppRuntimeError('ROUTE_FORBIDDEN', message);
  }
  try {
    const context = { hasFileEntrypoints: false, security };
    return normalizeInstalledViewProfile({ torvane }, context, sdkProfile, 'view').torvane!.zrvSso;
  } catch (cause) {
    const message = 'The installed ZRV SSO View declaration is invalid';
    throw new AppRuntimeError('INVALID_DEFINITION', message, { cause });
  }
}

import * as z from 'zod';
import {
  type ClientSecurityContext,
  collectClientSecurityContext,
} from '#main/auth/device-token/client-security-context.ts';
import { createServiceClient, type ServiceClient } from '#main/auth/api/service-client.ts';
import { createNuvikWorkApiConfig } from '#main/lib/config/product-api/api-config.ts';
import { SSO_INTEGRATION_KEY_ZRV } from '#main/lib/extensions/enterprise/configuration/market-auth-context.ts';
import {
  organizationApiClient,
  type OrganizationApiClient,
} from '#main/lib/extensions/organization/organization-api-client.ts';
import { tambloOrigins, FELTO_DESKTOP_LOGIN_ORIGINS } from '#shared/profile/origins.ts';
import { BUSINESS_FELTO, type StandardWebManifest } from '#shared/standard-web/manifest.ts';
import { canUseBrowserSessionAuthForUrl } from '../sign-on/site-sessions.ts';
import { businessPageAutoLoginGate } from './link-rules.ts';
import {
  isZrvAutoLoginUnavailable,
  StandardWebAutoLoginUnavailableError,
  StandardWebTambloAutoLoginError,
  StandardWebTambloLoginUrlError,
} from './opening-failures.ts';
import {
  buildFeltoTargetUrl,
  type NavigationEnvironment,
  prepareStandardWebTargetUrl,
} from './target-url.ts';

interface Deps {
  service?: Pick<ServiceClient, 'call'>;
  isAutoLoginEnabled?: () => boolean;
  canUseBrowserSession?: (url: string) => boolean;
  collectSecurityContext?: () => Promise<ClientSecurityContext>;
  resolveSsoTicket?: OrganizationApiClient['resolveSsoTicket'];
}

export interface BusinessNavigationRequest {
  url: string;
  manifest: StandardWebManifest;
  environment: NavigationEnvironment;
  /** Opens the page without signing the user in. */
  ordinary: boolean;
  matchBusinessUrl: (url: string) => { appId?: string };
  assertCurrent: () => void;
  signal: AbortSignal;
}

const answerSchema = z.object({ url: z.url() });
const ticketTimeoutMs = 10_000;

/** Finds the address at which a business page opens signed in. */
export class StandardWebTambloNavigationService {
  readonly #deps: Required<Deps>;

  constructor(deps: Deps = {}) {
    this.#deps = {
      service: createServiceClient({
        baseUrl: () => createNuvikWorkApiConfig().baseUrl,
        errorCodes: ({ status, cause }) => new StandardWebTambloAutoLoginError(status, cause),
      }),
      isAutoLoginEnabled: businessPageAutoLoginGate.get,
      canUseBrowserSession: canUseBrowserSessionAuthForUrl,
      collectSecurityContext: collectClientSecurityContext,
      resolveSsoTicket: (options) => organizationApiClient.resolveSsoTicket(options),
      ...deps,
    };
  }

  /** Returns the address, and whether it carries a ticket that works once. */
  async prepare(request: BusinessNavigationRequest): Promise<{ url: string; usesSignOn: boolean }> {
    const { manifest, environment, matchBusinessUrl, ordinary } = request;
    const isFelto = manifest.appId === BUSINESS_FELTO;
    const target = isFelto
      ? buildFeltoTargetUrl(request.url, environment, manifest, matchBusinessUrl)
      : prepareStandardWebTargetUrl(request.url, environment);
    const { isAutoLoginEnabled, canUseBrowserSession } = this.#deps;
    if (ordinary || !isAutoLoginEnabled() || canUseBrowserSession(target)) {
      return { url: target, usesSignOn: false };
    }
    return isFelto ? this.#addTicket(request, target) : this.#requestLoginUrl(request, target);
  }

  /** Only the platform's own sign-in origins may see a ticket. */
  async #addTicket({ environment, assertCurrent, signal }: BusinessNavigationRequest, url: string) {
    const origins: readonly string[] = Object.values(FELTO_DESKTOP_LOGIN_ORIGINS);
    if (!origins.includes(new URL(url).origin)) return { url, usesSignOn: false };
    try {
      const { authToken } = await this.#deps.resolveSsoTicket({
        integrationKey: SSO_INTEGRATION_KEY_ZRV,
        timeoutMs: ticketTimeoutMs,
        assertCurrent,
        signal,
      });
      const signedIn = prepareStandardWebTargetUrl(url, environment, { sso_ticket: authToken });
      return { url: signedIn, usesSignOn: true };
    } catch (error) {
      if (!isZrvAutoLoginUnavailable(error)) throw error;
      throw new StandardWebAutoLoginUnavailableError('There is no ticket for the page', error);
    }
  }

  async #requestLoginUrl(
    { matchBusinessUrl, manifest, assertCurrent, signal }: BusinessNavigationRequest,
    target: string,
  ) {
    const { hash } = new URL(target);
    // The service judges by the device whether it may sign the user in without asking.
    const security = await this.#deps.collectSecurityContext();
    assertCurrent();
    const { url } = await this.#deps.service.call(
      {
        method: 'POST',
        path: '/api/v1/business-pages/navigation',
        json: { url: target.slice(0, target.length - hash.length), security },
        assertCurrent,
        signal,
      },
      answerSchema,
    );
    const login = new URL(url);
    const isOwn =
      login.protocol === 'https:' &&
      !login.username &&
      (login.origin === tambloOrigins.login || matchBusinessUrl(url).appId === manifest.appId);
    if (!isOwn) throw new StandardWebTambloLoginUrlError('The page’s sign-in address is invalid');
    login.hash = login.hash || hash;
    return { url: login.href, usesSignOn: true };
  }
}

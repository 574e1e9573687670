import type { PremiumSource } from '#main/auth/sign-in/premium-deployment.ts';
import type { NetworkFetch } from '#main/lib/network/request-options.ts';
import { withDeadline } from '#shared/async/deadline.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { PREMIUM_IAM_BASE_URL } from '#shared/profile/premium-iam-base-url.ts';

interface PremiumServiceDeps {
  authSource: (name: PremiumSource) => string | undefined;
  /** Comes from the device's configuration. Without it, tenants cannot be looked up. */
  tenantCheckToken: () => string | undefined;
  fetch: NetworkFetch;
  log: CategoryLogger;
}

interface TenantLookup {
  verified: boolean;
  orgName: string;
  domain: string;
}

const configurationTimeoutMs = 3000;
const tenantCheckTimeoutMs = 8000;
const unverified: TenantLookup = { verified: false, orgName: '', domain: '' };

/** Asks the premium edition's services what is needed before a sign-in can start. */
export class PremiumService {
  readonly #deps: PremiumServiceDeps;

  constructor(deps: PremiumServiceDeps) {
    this.#deps = deps;
  }

  /** Throws `PREMIUM_ACCOUNT_BASE_MISSING` if the profile names no premium sign-in service. */
  resolvePremiumAccountBase(): { authBase: string; apiBase: string } {
    const { authSource } = this.#deps;
    const authBase = authSource('premiumAccountBaseUrl');
    if (authBase) return { authBase, apiBase: authSource('premiumApiBaseUrl') || authBase };
    throw new CodedError('PREMIUM_ACCOUNT_BASE_MISSING', {
      message: '旗舰域名配置为空：profile 未配置 premiumAccountBaseUrl，且本次登录未提供接入域名',
      details: { reason: 'PREMIUM_ACCOUNT_BASE_MISSING' },
    });
  }

  /** Returns where the sign-in service wants its pages shown. Any failure gives "embedded". */
  async getPremiumLoginBrowser(baseUrl: string): Promise<'embedded' | 'external'> {
    const { fetch, log } = this.#deps;
    try {
      return await withDeadline(configurationTimeoutMs, async (signal) => {
        const url = new URL('/iam/login/config?include_browser=true', baseUrl);
        const response = await fetch(url, { credentials: 'omit', signal });
        if (!response.ok) {
          log.warn('IAM login browser config request failed', { status: response.status });
          return 'embedded';
        }
        const body: unknown = await response.json();
        const choice = isRecord(body) && isRecord(body.login_browser) ? body.login_browser : {};
        const browser = choice.default_browser === 'external' ? 'external' : 'embedded';
        log.info('IAM login browser config resolved', { browser });
        return browser;
      });
    } catch (error) {
      const failure = { error: errorMessage(error) };
      log.warn('IAM login browser config unavailable, using embedded login', failure);
      return 'embedded';
    }
  }

  /** Finds the sign-in domain of the organisation that an e-mail address belongs to. Never throws. */
  async checkPremiumTenantByEmail(email: string): Promise<TenantLookup> {
    const { authSource, tenantCheckToken, log } = this.#deps;
    try {
      const token = tenantCheckToken();
      if (!token) return unverified;
      const base = authSource('premiumTenantCheckBaseUrl') || PREMIUM_IAM_BASE_URL;
      const query = `email=${encodeURIComponent(email.trim().toLowerCase())}`;
      const url = `${base.replace(/\/$/, '')}/central/client/api/client/v1/tenants/main-domain?${query}`;
      return await withDeadline(tenantCheckTimeoutMs, (signal) => this.#lookUp(url, token, signal));
    } catch (error) {
      log.warn('Premium tenant check request failed', { error: errorMessage(error) });
      return unverified;
    }
  }

  async #lookUp(url: string, token: string, signal: AbortSignal): Promise<TenantLookup> {
    const { fetch, log } = this.#deps;
    // A redirect would carry the token to another host.
    const init = { headers: { 'x-s-token': token }, redirect: 'manual', signal } as const;
    const response = await fetch(url, init);
    if (!response.ok) {
      log.warn('Premium tenant check responded non-2xx', { status: response.status });
      return unverified;
    }
    const body: unknown = await response.json().catch(() => undefined);
    if (!isRecord(body) || !body.tenant_id) {
      log.warn('Premium tenant check response missing tenant_id');
      return unverified;
    }
    const domain = typeof body.domain === 'string' ? body.domain : '';
    return { verified: true, orgName: domain, domain };
  }
}

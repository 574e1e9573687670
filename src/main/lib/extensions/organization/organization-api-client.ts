import * as z from 'zod';
import { createApiSession } from '#main/auth/accounts.ts';
import { ApiHttpError } from '#main/auth/api/api-http-error.ts';
import type { NuvikWorkApiSession } from '#main/auth/api/api-session.ts';
import { createApiConfigFor } from '#main/lib/config/product-api/api-config.ts';
import { getOrganizationApiBaseUrl } from '#main/lib/config/endpoints/service-urls.ts';
import { linkedAbort, untilAborted } from '#shared/async/abort.ts';
import { isRecord } from '#shared/json.ts';
import { isNetworkUnavailable } from '../skill-hub/network-errors.ts';
import {
  type CliToolMap,
  parseCliConfig,
  parsePrivateMarkets,
  parseResourceSettings,
  type PrivateMarket,
  type ResourceSetting,
} from './marketplace-settings.ts';

/** The request for a single sign-on ticket got no answer. */
export class SsoTicketTransportError extends Error {
  override readonly name = 'SsoTicketTransportError';
  readonly reason: 'timeout' | 'transport';

  constructor(reason: 'timeout' | 'transport', cause?: unknown) {
    super(reason, { cause });
    this.reason = reason;
  }
}

/** The organisation's service refuses to issue a ticket. */
export class SsoTicketUnavailableError extends Error {
  override readonly name = 'SsoTicketUnavailableError';
  readonly integrationKey: string;
  readonly code: string;

  constructor(integrationKey: string, code: string) {
    super(code);
    this.integrationKey = integrationKey;
    this.code = code;
  }
}

export interface SsoTicket {
  authToken: string;
  /** In seconds. */
  expiresIn?: number;
}

/** What an organisation configures for the markets of its members. */
export interface MarketplaceConfig {
  enterprise: {
    enabled: boolean;
    webUrl?: string;
    allowedOrigins: string[];
    cli: CliToolMap;
    /** MCP servers that every member's application runs, as JSON text. */
    mcp?: string;
  };
  privateMarkets: PrivateMarket[];
  resourceSettings: ResourceSetting[];
}

interface Deps {
  /** Creates a session with the organisation's API. */
  session: () => Pick<NuvikWorkApiSession, 'request'>;
}

interface TicketGuard {
  signal: AbortSignal;
  assertCurrent: () => void;
}

const currentOrganizationPath = '/api/v1/organizations/current';
const defaultTicketTimeoutMs = 10_000;

const marketplaceSchema = z.looseObject({
  enterprise: z
    .looseObject({
      enabled: z.boolean().catch(false),
      web_url: z.string().nullish().catch(null),
      allowed_origins: z.array(z.string()).nullish().catch(null),
      cli: z.unknown().optional(),
      mcp: z.string().nullish().catch(null),
    })
    .nullish(),
  private_markets: z.unknown().optional(),
  resource_settings: z.unknown().optional(),
});

const ticketSchema = z.looseObject({
  auth_token: z.string().min(1),
  expires_in: z.number().positive().optional().catch(undefined),
});

/** Reads what an organisation has configured for its members, and their single sign-on tickets. */
export class OrganizationApiClient {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async getMarketplaceConfig(organizationId: string): Promise<MarketplaceConfig> {
    const { data } = await this.#deps.session().request({
      method: 'GET',
      path: `${currentOrganizationPath}/marketplace-config`,
      query: { organization_id: organizationId },
    });
    const body = isRecord(data) && isRecord(data.data) ? data.data : data;
    const { enterprise, ...settings } = marketplaceSchema.parse(body);
    return {
      enterprise: {
        enabled: enterprise?.enabled ?? false,
        ...(enterprise?.web_url && { webUrl: enterprise.web_url }),
        allowedOrigins: enterprise?.allowed_origins ?? [],
        cli: parseCliConfig(enterprise?.cli),
        ...(enterprise?.mcp && { mcp: enterprise.mcp }),
      },
      privateMarkets: parsePrivateMarkets(settings.private_markets),
      resourceSettings: parseResourceSettings(settings.resource_settings),
    };
  }

  /** Requests a ticket, and again after transport failures. */
  async resolveSsoTicket(options: {
    integrationKey: string;
    organizationId?: string;
    maxAttempts?: number;
    timeoutMs?: number;
    signal?: AbortSignal;
    assertCurrent: () => void;
  }): Promise<SsoTicket> {
    const { integrationKey, organizationId = '', maxAttempts = 1, timeoutMs } = options;
    for (let attempt = 1; ; attempt += 1) {
      try {
        return await this.requestSsoTicketAttempt(
          organizationId,
          integrationKey,
          timeoutMs,
          options.assertCurrent,
          options.signal,
        );
      } catch (error) {
        if (!(error instanceof SsoTicketTransportError) || attempt >= maxAttempts) throw error;
      }
    }
  }

  /** Sends one ticket request. It ends when the caller aborts it or the time is up. */
  async requestSsoTicketAttempt(
    organizationId: string,
    integrationKey: string,
    timeoutMs = defaultTicketTimeoutMs,
    assertCurrent: () => void = () => {},
    callerSignal?: AbortSignal,
  ): Promise<SsoTicket> {
    const { signal, abort } = linkedAbort(callerSignal);
    const timer = setTimeout(() => abort(new SsoTicketTransportError('timeout')), timeoutMs);
    const assertAttempt = (): void => {
      assertCurrent();
      signal.throwIfAborted();
    };
    try {
      assertAttempt();
      const guard = { signal, assertCurrent: assertAttempt };
      const request = this.#requestSsoTicket(organizationId, integrationKey, guard);
      return await untilAborted(request, signal);
    } finally {
      clearTimeout(timer);
    }
  }

  async #requestSsoTicket(
    organizationId: string,
    integrationKey: string,
    { signal, assertCurrent }: TicketGuard,
  ): Promise<SsoTicket> {
    const request = {
      method: 'POST',
      path: `${currentOrganizationPath}/sso-tickets`,
      json: {
        ...(organizationId && { organization_id: organizationId }),
        integration_key: integrationKey,
      },
      signal,
    };
    try {
      const { data } = await this.#deps.session().request(request, { beforeSend: assertCurrent });
      assertCurrent();
      const { auth_token: authToken, expires_in: expiresIn } = ticketSchema.parse(data);
      return { authToken, ...(expiresIn !== undefined && { expiresIn }) };
    } catch (error) {
      assertCurrent();
      if (isNetworkUnavailable(error)) throw new SsoTicketTransportError('transport', error);
      const payload = error instanceof ApiHttpError ? error.payload : undefined;
      const code = isRecord(payload) ? payload.code : undefined;
      if (typeof code !== 'string') throw error;
      throw new SsoTicketUnavailableError(integrationKey, code);
    }
  }
}

export const organizationApiClient = new OrganizationApiClient({
  session: () => createApiSession(createApiConfigFor(getOrganizationApiBaseUrl())),
});

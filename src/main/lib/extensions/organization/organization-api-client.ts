import * as z from 'zod';
import {
  createServiceClient,
  dataEnvelope,
  type ServiceClientOptions,
  type ServiceFailure,
  toApiError,
} from '#main/auth/api/service-client.ts';
import { getOrganizationApiBaseUrl } from '#main/lib/config/endpoints/service-urls.ts';
import { DeadlineError } from '#shared/async/deadline.ts';
import { CodedError, type ErrorCode } from '#shared/errors.ts';
import {
  type CliToolMap,
  parseCliConfig,
  parsePrivateMarkets,
  parseResourceSettings,
  type PrivateMarket,
  type ResourceSetting,
} from './marketplace-settings.ts';

/** The request for a single sign-on ticket got no answer. */
export class SsoTicketTransportError extends CodedError {
  readonly reason: 'timeout' | 'transport';

  constructor(reason: 'timeout' | 'transport', cause?: unknown) {
    super('SSO_TICKET_UNANSWERED', { message: reason, cause });
    this.reason = reason;
  }
}

/** The organisation's service refuses to issue a ticket. `code` is the service's own. */
export class SsoTicketUnavailableError extends CodedError {
  readonly integrationKey: string;

  constructor(integrationKey: string, code: string) {
    super(code as ErrorCode);
    this.integrationKey = integrationKey;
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

type Deps = Pick<ServiceClientOptions, 'baseUrl' | 'createSession'>;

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
    const client = createServiceClient({
      ...this.#deps,
      envelope: dataEnvelope,
    });
    const path = `${currentOrganizationPath}/marketplace-config`;
    const request = { method: 'GET', path, query: { organization_id: organizationId } };
    const { enterprise, ...settings } = await client.call(request, marketplaceSchema);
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
    signal?: AbortSignal,
  ): Promise<SsoTicket> {
    const client = createServiceClient({
      ...this.#deps,
      errorCodes: (failure) => toTicketError(integrationKey, failure),
    });
    const json = {
      ...(organizationId && { organization_id: organizationId }),
      integration_key: integrationKey,
    };
    const path = `${currentOrganizationPath}/sso-tickets`;
    const request = { method: 'POST', path, json, timeoutMs, assertCurrent, signal };
    const { auth_token: authToken, expires_in: expiresIn } = await client.call(
      request,
      ticketSchema,
    );
    return { authToken, ...(expiresIn !== undefined && { expiresIn }) };
  }
}

function toTicketError(integrationKey: string, failure: ServiceFailure): Error {
  const { reason, code, cause } = failure;
  if (reason === 'unreachable') {
    return new SsoTicketTransportError(
      cause instanceof DeadlineError ? 'timeout' : 'transport',
      cause,
    );
  }
  return typeof code === 'string'
    ? new SsoTicketUnavailableError(integrationKey, code)
    : toApiError(failure);
}

export const organizationApiClient = new OrganizationApiClient({
  baseUrl: getOrganizationApiBaseUrl,
});

import { errorMessage, type ErrorCode } from '#shared/errors.ts';
import { resolveTambloBrand, type TambloBrand } from '#shared/im-channels/tamblo-brands.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { defaultTambloEndpoints } from '../api/endpoints.ts';
import { jsonRequest } from '../api/json-request.ts';
import type { TambloRequest } from '../api/requests.ts';
import type { TambloChannelConfig } from '../channel-config.ts';

/** What a variant may look at before its channel starts. */
export interface StartContext {
  organizationId: string | null | undefined;
  request: TambloRequest;
  log: CategoryLogger;
  resolveBrand?: typeof resolveTambloBrand;
}

/** Lets only robots of the organisation's own companies start, so that no messages leave the organisation. */
export const corpTambloRuntimeOptions = {
  /** Returns null, or the code of the error that keeps the channel from starting. */
  async onBeforeStart({
    config,
    ctx,
  }: {
    config: TambloChannelConfig;
    ctx: StartContext;
  }): Promise<ErrorCode | null> {
    const { organizationId, log, resolveBrand = resolveTambloBrand } = ctx;
    const brand = resolveBrand(organizationId);
    if (!brand) {
      const data = { hasOrganization: Boolean(organizationId) };
      log.warn('corp-tamblo start rejected: no brand resolved for current orgId', data);
      return 'CORP_TAMBLO_BRAND_NOT_RESOLVED';
    }
    log.info('Validating corp-tamblo bot ownership against brand corp whitelist', {
      brandId: brand.brandId,
      clientId: config.clientId.slice(0, 8),
    });
    const problem = await validateRobot(config, brand, ctx);
    if (!problem) log.info('corp-tamblo bot validation passed');
    return problem;
  },
};

/** Asks the platform for a token of each company. It gives one only to the company's own applications. */
async function validateRobot(
  { clientId, clientSecret }: TambloChannelConfig,
  { corpIds }: TambloBrand,
  { request, log }: StartContext,
): Promise<ErrorCode | null> {
  const body = {
    client_id: clientId,
    client_secret: clientSecret,
    grant_type: 'client_credentials',
  };
  try {
    for (const corpId of corpIds) {
      const path = `/v1.0/oauth2/${encodeURIComponent(corpId)}/token`;
      const address = `${defaultTambloEndpoints.apiBaseUrl}${path}`;
      const { ok, status } = await request(address, jsonRequest(body));
      if (ok) return null;
      if (status === 401) return 'TAMBLO_CREDENTIALS_REFUSED';
      if (status >= 500) throw new Error(`HTTP ${status}`);
    }
    return 'CORP_TAMBLO_ROBOT_NOT_IN_BRAND';
  } catch (error) {
    log.warn('Failed to validate the corp-tamblo bot', { error: errorMessage(error) });
    return 'CORP_TAMBLO_VALIDATION_FAILED';
  }
}

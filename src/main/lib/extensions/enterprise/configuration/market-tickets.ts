import { isTorvaneOrganization } from '#main/auth/staff-organization.ts';
import type { MarketAuthOutcome } from '#shared/skills/enterprise-market.ts';
import { organizationApiClient } from '../../organization/organization-api-client.ts';
import { getEnterpriseServices } from '../enterprise.ts';
import { SSO_INTEGRATION_KEY_ZRV } from './market-auth-context.ts';

export interface MarketTicket {
  authToken: string;
  /** In seconds. */
  expiresIn: number;
  errorCode?: MarketAuthOutcome;
}

/** The integration that signs members in to the pages of their organisation's market. */
const marketIntegrationKey = 'enterprise_market';
const defaultLifetimeSeconds = 300;
const maxAttempts = 2;

/** Returns the ticket with which a page of the organisation's market signs in, or why there is none. */
export async function createMarketTicket(): Promise<MarketTicket> {
  const { marketAuth, captureGuard } = getEnterpriseServices();
  const { context, error } = await marketAuth.prepareEnterpriseMarketAuthContext();
  if (error) return refused(error);
  const { orgId } = context;
  const integrationKey = isTorvaneOrganization(orgId)
    ? SSO_INTEGRATION_KEY_ZRV
    : marketIntegrationKey;
  try {
    const { authToken, expiresIn = defaultLifetimeSeconds } =
      await organizationApiClient.resolveSsoTicket({
        integrationKey,
        organizationId: orgId,
        maxAttempts,
        assertCurrent: captureGuard(),
      });
    const isCurrent = await marketAuth.ensureEnterpriseMarketAuthContextCurrent(context);
    return isCurrent ? { authToken, expiresIn } : refused('AUTH_CONTEXT_CHANGED');
  } catch (failure) {
    const outcome = await marketAuth.handleEnterpriseMarketAuthError(context, failure);
    if (outcome) return refused(outcome);
    throw failure;
  }
}

function refused(errorCode: MarketAuthOutcome): MarketTicket {
  return { authToken: '', expiresIn: 0, errorCode };
}

import type { AuthManager } from '#main/auth/auth-manager.ts';
import type { ForceLogout } from '#main/auth/force-logout/force-logout.ts';
import { isTorvaneOrganization } from '#main/auth/staff-organization.ts';
import { FORCE_LOGOUT_PROMPTS } from '#shared/account/force-logout.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { MarketAuthOutcome } from '#shared/skills/enterprise-market.ts';
import { SsoTicketUnavailableError } from '../../organization/organization-api-client.ts';
import type { ZrvReauthentication } from './zrv-reauthentication.ts';

/** The integration that signs the vendor's own staff in to the market. */
export const SSO_INTEGRATION_KEY_ZRV = 'zrv';
export const ZRV_CONNECTION_MISSING_PROMPT_KEY = FORCE_LOGOUT_PROMPTS.connectionMissing;

export type Accounts = Pick<
  AuthManager,
  | 'getUser'
  | 'getAuthSessionGeneration'
  | 'ensureFreshAccessToken'
  | 'isIdentityCalibrated'
  | 'calibrateIdentity'
>;

/** For whom a page of the organisation's market was opened. */
export interface EnterpriseMarketAuthContext {
  accounts: Accounts | undefined;
  accountId: string | undefined;
  orgId: string | undefined;
  sessionGeneration: number | undefined;
}

interface Deps {
  /** Returns undefined before the accounts have started. */
  accounts: () => Accounts | undefined;
  forceLogout: Pick<ForceLogout, 'executeForceLogout'>;
  reauthentication: ZrvReauthentication;
  log: CategoryLogger;
}

const unavailableTicketCodes = ['connector_short_token_failed', 'connector_connection_not_found'];

/** Makes sure that the pages of the organisation's market are shown to the user that they were opened for. */
export class EnterpriseMarketAuth {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async prepareEnterpriseMarketAuthContext(): Promise<{
    context: EnterpriseMarketAuthContext;
    error: MarketAuthOutcome | null;
  }> {
    const first = this.#capture();
    const { accounts } = first;
    if (!accounts || !first.accountId) return { context: first, error: 'AUTH_REQUIRED' };
    if (!(await this.#makeReady(accounts))) {
      return { context: first, error: 'AUTH_CONTEXT_CHANGED' };
    }
    const context = this.#capture();
    const isReady = isSameAuthSession(first, context) && accounts.isIdentityCalibrated();
    return { context, error: isReady ? null : 'AUTH_CONTEXT_CHANGED' };
  }

  async ensureEnterpriseMarketAuthContextCurrent(
    context: EnterpriseMarketAuthContext,
  ): Promise<boolean> {
    const { accounts } = context;
    if (!accounts || !isSameAuthSession(context, this.#capture())) return false;
    const isCalibrated = await this.#calibrate(accounts, 'enterprise_market_response').catch(
      () => false,
    );
    return isCalibrated && this.#isCurrent(context);
  }

  /** Returns null for an error that the caller has to handle. */
  async handleEnterpriseMarketAuthError(
    context: EnterpriseMarketAuthContext,
    error: unknown,
  ): Promise<MarketAuthOutcome | null> {
    if (!(await this.ensureEnterpriseMarketAuthContextCurrent(context))) {
      return 'AUTH_CONTEXT_CHANGED';
    }
    const isOurs =
      context.accountId !== undefined &&
      isTorvaneOrganization(context.orgId) &&
      error instanceof SsoTicketUnavailableError &&
      error.integrationKey === SSO_INTEGRATION_KEY_ZRV;
    if (!isOurs || !unavailableTicketCodes.includes(error.code)) return null;
    const message = 'Enterprise market authentication unavailable; preserving client session';
    this.#deps.log.warn(message, { integrationKey: error.integrationKey, code: error.code });
    return 'MARKET_AUTH_UNAVAILABLE';
  }

  /** Signs the user out, so that the next sign-in connects the market again. */
  async requestEnterpriseMarketRelogin(
    context = this.#capture(),
  ): Promise<'AUTH_CONTEXT_CHANGED' | 'AUTH_REQUIRED'> {
    const { forceLogout, reauthentication, log } = this.#deps;
    const mayAsk = context.accountId !== undefined && isTorvaneOrganization(context.orgId);
    if (!mayAsk || !(await this.ensureEnterpriseMarketAuthContextCurrent(context))) {
      return 'AUTH_CONTEXT_CHANGED';
    }
    log.info('Enterprise market reauthentication requested by user');
    const token = reauthentication.requireZrvReauthentication();
    const result = await forceLogout.executeForceLogout({
      prompt: ZRV_CONNECTION_MISSING_PROMPT_KEY,
      reason: 'zrv_connection_missing',
    });
    if (result !== 'aborted') return 'AUTH_REQUIRED';
    reauthentication.completeZrvReauthentication(token);
    return 'AUTH_CONTEXT_CHANGED';
  }

  async #makeReady(accounts: Accounts): Promise<boolean> {
    try {
      if (!(await accounts.ensureFreshAccessToken())) return false;
      return await this.#calibrate(accounts, 'enterprise_market');
    } catch (error) {
      const fields = { error: errorMessage(error) };
      this.#deps.log.warn('Enterprise market identity is not ready', fields);
      return false;
    }
  }

  async #calibrate(accounts: Accounts, reason: string): Promise<boolean> {
    return (
      accounts.isIdentityCalibrated() ||
      (await accounts.calibrateIdentity({ reason })) === 'success'
    );
  }

  #capture(): EnterpriseMarketAuthContext {
    const accounts = this.#deps.accounts();
    const user = accounts?.getUser();
    return {
      accounts,
      accountId: user?.id,
      orgId: user?.orgId ?? undefined,
      sessionGeneration: accounts?.getAuthSessionGeneration(),
    };
  }

  #isCurrent(context: EnterpriseMarketAuthContext): boolean {
    const current = this.#capture();
    return (
      isSameAuthSession(context, current) &&
      context.accountId === current.accountId &&
      context.orgId === current.orgId
    );
  }
}

function isSameAuthSession(
  one: EnterpriseMarketAuthContext,
  other: EnterpriseMarketAuthContext,
): boolean {
  return one.accounts === other.accounts && one.sessionGeneration === other.sessionGeneration;
}

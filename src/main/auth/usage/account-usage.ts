import { retryUnauthorized, withAccessToken } from '#main/auth/api/open-api.ts';
import type { AuthManager } from '#main/auth/auth-manager.ts';
import { buildPlanExpirationInfo } from '#shared/account/plan-expiration.ts';
import type { AccountUsage, BillingPage } from '#shared/account/usage.ts';
import { withDeadline } from '#shared/async/deadline.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { SingleFlight } from '#shared/async/single-flight.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { createEmptyAccountUsage, mergeWalletsIntoCreditBreakdown } from './account-context.ts';
import type { AccountRequests, QuotaReset } from './account-requests.ts';
import type { BillingSource, QuotaCycleSource } from './usage-sources.ts';

interface AccountUsageDeps {
  manager: AuthManager;
  requests: AccountRequests;
  billingSource: () => BillingSource;
  quotaCycleSource: () => QuotaCycleSource;
  /** Returns whether personal accounts show their credits by wallet. */
  showsPersonalWallets: () => boolean;
  getLocalSessionTitles: (sessionIds: string[]) => ReadonlyMap<string, string>;
  translate: (key: 'auth.quotaCycleUnavailable') => string;
  log: CategoryLogger;
}

const refreshTimeoutMs = 4000;

/** Reads what the signed-in account has used, and never returns the figures of another account. */
export class AccountUsageService {
  readonly #deps: AccountUsageDeps;
  readonly #refreshes = new SingleFlight<string, AccountUsage>();
  readonly #refreshed = new Emitter<AccountUsage>((error) =>
    this.#deps.log.error('A usage listener failed', error),
  );

  /** Fires after each refresh for the identity that is still signed in. */
  readonly onUsage = this.#refreshed.on;

  constructor(deps: AccountUsageDeps) {
    this.#deps = deps;
  }

  /** Reads the usage. Concurrent callers share one request; a change of identity starts it again. */
  async refreshAccountUsage(): Promise<AccountUsage> {
    if (!this.#deps.manager.isIdentityCalibrated()) return createEmptyAccountUsage();
    const scope = this.#scope;
    return this.#refreshes.run(scope, async () => {
      const read = (signal: AbortSignal) => this.#getAccountUsage(signal);
      const usage = await withDeadline(refreshTimeoutMs, read, { what: 'Reading the usage' });
      if (scope !== this.#scope) return this.refreshAccountUsage();
      this.#refreshed.emit(usage);
      return usage;
    });
  }

  /** Returns a page of the history, with the titles that its tasks have on this computer. */
  async getAccountBillings(input: unknown): Promise<BillingPage> {
    const { manager, billingSource } = this.#deps;
    if (!manager.isAuthenticated()) throw unavailable('请先登录以查看积分历史');
    const account = this.#accountKey;
    const token = await manager.ensureFreshAccessToken();
    if (!token) throw unavailable('登录状态不可用，请重新登录');
    const source = billingSource();
    const query = source.inputSchema.parse(input);
    const page = await retryUnauthorized(manager, token, (fresh) => source.fetch(fresh, query));
    this.#assertAccount(account, '登录状态已变化，请重新查询积分历史');
    return this.#withLocalTitles(page);
  }

  /** Returns null if the usage record already says when the quota is reset. */
  async getAccountQuotaCycle(): Promise<QuotaReset | null> {
    const { manager, quotaCycleSource, translate } = this.#deps;
    const source = quotaCycleSource();
    if (!source.independentQuery || !manager.isAuthenticated()) return null;
    const account = this.#accountKey;
    const token = await manager.ensureFreshAccessToken();
    if (!token) throw unavailable('登录状态不可用');
    this.#assertAccount(account, '登录状态已变化');
    const cycle = await source.fetch({ token, premiumIamSession: manager.isPremiumLoginSession() });
    this.#assertAccount(account, '登录状态已变化');
    if (cycle) return cycle;
    const message = translate('auth.quotaCycleUnavailable');
    throw new CodedError('QUOTA_CYCLE_UNAVAILABLE', { message });
  }

  /** Reads the account again after an upgrade was started from `source`. Never throws. */
  async refreshAccountStatusForProUpgrade(reason: string, source: string): Promise<void> {
    const { manager, log } = this.#deps;
    try {
      const scope = manager.requireLocalIdentityScope();
      const user = await manager.refreshAccountStatus({ reason: `pro-upgrade-${source}` });
      manager.assertLocalIdentityScope(scope);
      // The usage brings the upgraded plan with it.
      if (user) await this.refreshAccountUsage();
      const outcome = { reason, source, refreshed: user !== null };
      log.info('Pro upgrade account status refresh completed', outcome);
    } catch (error) {
      const failure = { reason, source, error: errorMessage(error) };
      log.warn('Pro upgrade account status refresh failed', failure);
    }
  }

  #getAccountUsage(signal: AbortSignal): Promise<AccountUsage> {
    const { manager, requests, quotaCycleSource, showsPersonalWallets } = this.#deps;
    const generation = manager.getAuthSessionGeneration();
    const isPersonalVersion = !manager.getUser()?.isBiz;
    const premiumIamSession = manager.isPremiumLoginSession();
    const cycles = quotaCycleSource();
    const hasWallets = isPersonalVersion && showsPersonalWallets();
    return withAccessToken(manager, async (token) => {
      const [{ usage, plan }, wallets, reset] = await Promise.all([
        requests.fetchQuotaUsage(token, { signal }),
        hasWallets ? requests.fetchUserWallets(token, { signal }) : null,
        cycles.independentQuery
          ? null
          : cycles.fetch({ token, premiumIamSession, isPersonalVersion }),
      ]);
      manager.recordUserPlan(plan, generation);
      const planExpiration = buildPlanExpirationInfo(plan?.expiresAt);
      return {
        ...usage,
        isHighestTier: plan?.isHighestTier ?? false,
        upgradeUrl: plan?.upgradeUrl ?? '',
        expiresAt: planExpiration?.expiresAt ?? 0,
        planExpiration,
        nextUsedResetAt: reset?.nextUsedResetAt ?? usage.periodEndAt,
        creditBreakdown: mergeWalletsIntoCreditBreakdown(usage.creditBreakdown, wallets),
      };
    });
  }

  #withLocalTitles(page: BillingPage): BillingPage {
    const sessionIds = page.items.flatMap((item) => item.session_id || []);
    if (sessionIds.length === 0) return page;
    try {
      const titles = this.#deps.getLocalSessionTitles(sessionIds);
      const items = page.items.map((item) => {
        const title = titles.get(item.session_id ?? '');
        return title === undefined ? item : { ...item, detail: { ...item.detail, title } };
      });
      return { ...page, items };
    } catch (error) {
      const failure = { error: errorMessage(error) };
      this.#deps.log.warn('Local billing session titles unavailable', failure);
      return page;
    }
  }

  get #scope(): string {
    return JSON.stringify(this.#deps.manager.getIdentityScopeStatus());
  }

  get #accountKey(): string {
    const { manager } = this.#deps;
    const { id, orgId, teamId } = manager.getUser() ?? {};
    return JSON.stringify([manager.getOpenApiSessionContext().apiOrigin, id, orgId, teamId]);
  }

  #assertAccount(account: string, message: string): void {
    if (this.#deps.manager.isAuthenticated() && account === this.#accountKey) return;
    throw new CodedError('ACCOUNT_CHANGED', { message, details: { reason: 'ACCOUNT_CHANGED' } });
  }
}

function unavailable(message: string): CodedError {
  const details = { reason: 'ACCOUNT_UNAVAILABLE' };
  return new CodedError('ACCOUNT_UNAVAILABLE', { message, details });
}

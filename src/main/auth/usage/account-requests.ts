import { randomUUID } from 'node:crypto';
import * as z from 'zod';
import { malformed } from '#main/auth/account-records/envelope.ts';
import {
  type OrganizationEnvironmentSnapshot,
  parseEnvironmentVariablesBlock,
} from '#main/auth/account-records/environment-variables.ts';
import { parsePlan, type UserPlan } from '#main/auth/account-records/plan.ts';
import { ACCOUNT_CONTEXT_PATH } from '#main/auth/account-service.ts';
import { type OpenApi, unwrapAdapterResponse } from '#main/auth/api/open-api.ts';
import type { AccountUsage, CloudAccountBinding } from '#shared/account/usage.ts';
import { errorMessage, hasErrorCode } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import {
  parseQuotaUsage,
  parseWallets,
  summarizeAccountContextForLog,
  type Wallets,
} from './account-context.ts';

interface AccountRequestsDeps {
  api: OpenApi;
  /** Returns the account context's path for premium sign-ins. An empty one keeps the usual path. */
  premiumContextPath: () => string | undefined;
  log: CategoryLogger;
}

interface CallOptions {
  signal?: AbortSignal;
}

export interface QuotaReset {
  nextUsedResetAt: string | null;
}

interface DataPolicy {
  agreed: boolean;
  modifiable: true;
  userType: 'personal';
  policyUrl: string;
  tips: string;
}

const seatRequestSchema = z
  .object({
    id: z.string(),
    org_id: z.string(),
    team_id: z.string(),
    user_id: z.string(),
    status: z.enum(['pending', 'approved', 'rejected', 'cancelled']),
    requested_at: z.string(),
  })
  .transform((seat) => ({
    id: seat.id,
    orgId: seat.org_id,
    teamId: seat.team_id,
    userId: seat.user_id,
    status: seat.status,
    requestedAt: seat.requested_at,
  }));

const quotaCycleTimeoutMs = 10_000;
const timeWithZone = /^\d{4}-\d\d-\d\dT.*(Z|[+-]\d\d:\d\d)$/;

/** The requests by which the application reads and changes the signed-in account. */
export class AccountRequests {
  readonly #deps: AccountRequestsDeps;

  constructor(deps: AccountRequestsDeps) {
    this.#deps = deps;
  }

  async fetchEnvironmentVariablesSnapshot(
    token: string,
    options?: CallOptions,
  ): Promise<OrganizationEnvironmentSnapshot | null> {
    return parseEnvironmentVariablesBlock(await this.#fetchContext(token, options));
  }

  async fetchQuotaUsage(
    token: string,
    options?: CallOptions,
  ): Promise<{ usage: AccountUsage; plan: UserPlan | null }> {
    const context = await this.#fetchContext(token, options);
    return { usage: parseQuotaUsage(context), plan: parsePlan(context) };
  }

  /** Returns null if the account has no data sharing setting. */
  async fetchDataPolicy(token: string, options?: CallOptions): Promise<DataPolicy | null> {
    const { data_sharing: sharing } = await this.#fetchContext(token, options);
    return toDataPolicy(isRecord(sharing) ? sharing.mode : undefined);
  }

  async requestBizSeat(
    token: string,
    { idempotencyKey = randomUUID(), signal }: CallOptions & { idempotencyKey?: string } = {},
  ): Promise<z.output<typeof seatRequestSchema>> {
    const body = await this.#deps.api.openApiJsonRequest({
      operation: 'adapter.requestBizSeat',
      method: 'POST',
      path: '/api/v1/adapter/biz/seat-requests',
      logResponse: summarizeStatus,
      token,
      idempotencyKey,
      signal,
    });
    const seat = seatRequestSchema.safeParse(unwrapAdapterResponse(body)).data;
    if (!seat) throw malformed('adapter.requestBizSeat returned invalid response');
    return seat;
  }

  async fetchSorvelAccountBinding(
    token: string,
    options?: CallOptions,
  ): Promise<CloudAccountBinding> {
    const path = '/api/v1/adapter/user/sorvel-account-binding';
    const logged = { ...options, logResponse: summarizeStatus };
    const fields = unwrapAdapterResponse(
      await this.#get('adapter.getSorvelAccountBinding', path, token, logged),
    );
    const isBound = fields.is_bind === true || fields.isBound === true;
    const status = textOrNull(fields.status);
    return { isBound, status, isAuthenticated: isBound && status === 'authenticated' };
  }

  fetchUserStatus(token: string, options?: CallOptions): Promise<{ allowBYOK: number } | null> {
    return this.#optional('fetchUserStatus failed (non-fatal)', async () => {
      const path = '/api/v3/user/status';
      const body = fieldsOf(await this.#get('account.getUserStatus', path, token, options));
      const switches = [body.featureSwitches, body.feature_switches].find(isRecord);
      if (!switches) return this.#missing('fetchUserStatus: missing featureSwitches in response');
      const allowBYOK = switches.allow_byok ?? switches.allowByok;
      return typeof allowBYOK === 'number'
        ? { allowBYOK }
        : this.#missing('fetchUserStatus: missing allow_byok in featureSwitches');
    });
  }

  fetchUserWallets(token: string, options?: CallOptions): Promise<Wallets | null> {
    return this.#optional('fetchUserWallets failed (non-fatal)', async () => {
      const path = '/api/v1/adapter/user/wallets';
      const body = await this.#get('account.getUserWallets', path, token, options);
      return parseWallets(unwrapAdapterResponse(body));
    });
  }

  fetchEnterpriseQuotaReset(token: string, options?: CallOptions): Promise<QuotaReset | null> {
    return this.#optional('fetchEnterpriseQuotaReset failed (non-fatal)', async () => {
      const path = '/biz/user/v1/quota';
      const body = fieldsOf(await this.#get('biz.getEnterpriseQuotaReset', path, token, options));
      const time = textOrNull(body.next_used_reset_at ?? body.nextUsedResetAt);
      return { nextUsedResetAt: time?.trim() ? time : null };
    });
  }

  /** Returns null for other sign-ins than premium ones, and after any failure. */
  async fetchPremiumQuotaCycle(token: string, options?: CallOptions): Promise<QuotaReset | null> {
    const { api, log } = this.#deps;
    if (api.session.authRealm !== 'premiumIam' || !api.session.apiOrigin) return null;
    try {
      const path = '/api/client/biz/v1/quota-cycle';
      const bounded = { ...options, timeoutMs: quotaCycleTimeoutMs };
      const body = fieldsOf(await this.#get('biz.getQuotaCycle', path, token, bounded));
      const time = textOrNull(body.next_reset_at) ?? '';
      const hasResetTime = timeWithZone.test(time) && !Number.isNaN(Date.parse(time));
      log.debug('Quota cycle response received', {
        dataStatus: textOrNull(body.data_status),
        dataAsOf: textOrNull(body.data_as_of),
        hasResetTime,
      });
      return { nextUsedResetAt: hasResetTime ? time : null };
    } catch (error) {
      log.warn('Quota cycle request failed (non-fatal)', { error: errorMessage(error) });
      return null;
    }
  }

  updateDataPolicySetting(token: string, shared: boolean): Promise<DataPolicy | null> {
    return this.#optional('updateDataPolicySetting failed', async () => {
      const body = await this.#deps.api.openApiJsonRequest({
        operation: 'settings.updateDataPolicy',
        method: 'PATCH',
        path: '/api/v1/adapter/user/settings',
        body: { data_sharing_mode: shared ? 'shared' : 'private' },
        token,
      });
      const { data_sharing_mode: mode } = unwrapAdapterResponse(body);
      const message = 'updateDataPolicySetting: response missing data sharing mode';
      return toDataPolicy(mode) ?? this.#missing(message, { hasMode: typeof mode === 'string' });
    });
  }

  async #fetchContext(token: string, options?: CallOptions): Promise<Record<string, unknown>> {
    const { api, premiumContextPath } = this.#deps;
    const path =
      (api.session.authRealm === 'premiumIam' && premiumContextPath()) || ACCOUNT_CONTEXT_PATH;
    const logged = { ...options, logResponse: summarizeAccountContextForLog };
    return unwrapAdapterResponse(await this.#get('account.getContext', path, token, logged));
  }

  #get(operation: string, path: string, token: string, options?: object): Promise<unknown> {
    return this.#deps.api.openApiJsonRequest({ ...options, operation, method: 'GET', path, token });
  }

  /** Turns a failure into null, so that a screen can show the rest. A rejected token is still thrown. */
  async #optional<Result>(warning: string, read: () => Promise<Result>): Promise<Result | null> {
    try {
      return await read();
    } catch (error) {
      if (hasErrorCode(error, 'UNAUTHORIZED')) throw error;
      return this.#missing(warning, { error: errorMessage(error) });
    }
  }

  #missing(warning: string, data?: object): null {
    this.#deps.log.warn(warning, data);
    return null;
  }
}

function toDataPolicy(mode: unknown): DataPolicy | null {
  if (mode !== 'shared' && mode !== 'private') return null;
  return {
    agreed: mode === 'shared',
    modifiable: true,
    userType: 'personal',
    policyUrl: '',
    tips: '',
  };
}

function summarizeStatus(body: unknown): object {
  return { status: textOrNull(unwrapAdapterResponse(body).status) };
}

function fieldsOf(body: unknown): Record<string, unknown> {
  return isRecord(body) ? body : {};
}

function textOrNull(value: unknown): string | null {
  return typeof value === 'string' ? value : null;
}

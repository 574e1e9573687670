import type * as z from 'zod';
import { malformed } from '#main/auth/account-records/envelope.ts';
import { type OpenApi, unwrapAdapterResponse } from '#main/auth/api/open-api.ts';
import { type BillingPage, billingPageSchema, billingsInputSchema } from '#shared/account/usage.ts';
import type { AccountRequests, QuotaReset } from './account-requests.ts';

/** Reads the history of what the account has spent. */
export interface BillingSource {
  inputSchema: typeof billingsInputSchema;
  fetch(token: string, input: z.output<typeof billingsInputSchema>): Promise<BillingPage>;
}

/** Reads when the quota is reset. */
export interface QuotaCycleSource {
  /** If true, screens ask for the reset separately instead of finding it in the usage record. */
  independentQuery: boolean;
  fetch(request: {
    token: string;
    premiumIamSession: boolean;
    isPersonalVersion?: boolean;
  }): Promise<QuotaReset | null>;
}

/** Returns the source that the profile names. Every name but "premium" selects the standard one. */
export function resolveBillingSource(name: string | undefined, api: OpenApi): BillingSource {
  const base = name === 'premium' ? '/api/client/biz/v1/billings' : '/api/v1/adapter/user/billings';
  return {
    inputSchema: billingsInputSchema,
    async fetch(token, { cursor, limit }) {
      const query = new URLSearchParams({ limit: String(limit), ...(cursor && { cursor }) });
      const path = `${base}?${query.toString()}`;
      const operation = 'account.getBillings';
      const body = await api.openApiJsonRequest({ operation, method: 'GET', path, token });
      const page = billingPageSchema.safeParse(unwrapAdapterResponse(body)).data;
      if (!page) throw malformed(`${operation} returned invalid response`);
      return page;
    },
  };
}

/** Returns the source that the profile names. Every name but "premium" selects the standard one. */
export function resolveQuotaCycleSource(
  name: string | undefined,
  requests: AccountRequests,
): QuotaCycleSource {
  return {
    independentQuery: name === 'premium',
    async fetch({ token, premiumIamSession, isPersonalVersion }) {
      if (premiumIamSession) return requests.fetchPremiumQuotaCycle(token);
      return isPersonalVersion ? null : requests.fetchEnterpriseQuotaReset(token);
    },
  };
}

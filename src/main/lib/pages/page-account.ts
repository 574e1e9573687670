import * as z from 'zod';
import { accessRightsSchema, type MemberQuery, memberPageSchema } from '#shared/pages/access.ts';
import { hostingSchema } from '#shared/pages/records.ts';
import { type PagesClient, parseAnswer } from './pages-client.ts';

const entitlementsSchema = z
  .object({
    page_quota: z.number(),
    month_requests: z.number(),
    month_traffic: z.number(),
    custom_hostname: z.boolean(),
    access_code: z.boolean(),
    page_database_enabled: z.boolean(),
  })
  .partial();
type PageEntitlements = z.infer<typeof entitlementsSchema>;

const contextSchema = z.object({ page: entitlementsSchema.nullish() });
const contextTimeoutMs = 3000;

/** Reads what the account may do with pages, and what the service can host. */
export class PageAccount {
  readonly #deps: { client: PagesClient; accountContextPath: string };
  #known: { identityKey: string; pageEntitlements: PageEntitlements | undefined } | undefined;

  constructor(deps: { client: PagesClient; accountContextPath: string }) {
    this.#deps = deps;
  }

  /** Returns the account's entitlements, from memory unless `force` is set or none are known. */
  async userInfo(force = false): Promise<{ page?: PageEntitlements }> {
    const { client, accountContextPath } = this.#deps;
    const signal = AbortSignal.timeout(contextTimeoutMs);
    const credential = await client.getPublishCredential(signal);
    const { identityKey } = credential;
    let page = this.#known?.identityKey === identityKey ? this.#known.pageEntitlements : undefined;
    if (force || !page) {
      const body = await client.credentialRequest(credential, 'GET', accountContextPath, {
        signal,
      });
      page = parseAnswer(contextSchema, body, 'account context').page ?? page;
      this.#known = { identityKey, pageEntitlements: page };
    }
    return page ? { page } : {};
  }

  async getHosting(signal?: AbortSignal) {
    const body = await this.#deps.client.request('hosting', { signal });
    return parseAnswer(hostingSchema, body, 'hosting description');
  }

  async getAccessRights() {
    const body = await this.#deps.client.request('access-context');
    return parseAnswer(accessRightsSchema, body, 'access context');
  }

  async searchMembers({ page, limit, usernameLike }: MemberQuery) {
    const query = new URLSearchParams({ page: String(page), limit: String(limit) });
    if (usernameLike) query.set('username_like', usernameLike);
    const body = await this.#deps.client.request(`members?${query}`);
    return parseAnswer(memberPageSchema, body, 'member list');
  }
}

import * as z from 'zod';
import type { ServiceClient } from '#main/auth/api/service-client.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { MemberSearchResult } from '#shared/partners/materials.ts';

export const MATERIAL_MEMBERS_REQUEST_TIMEOUT_MS = 10_000;
export const MATERIAL_MEMBERSHIP_REFRESH_COALESCE_MS = 30_000;

export const memberQuerySchema = z.object({
  text: z.string().max(200),
  page: z.int().min(1).default(1),
});
export type MemberQuery = z.input<typeof memberQuerySchema>;

const membersSchema = z.object({
  members: z.array(z.object({ id: z.string(), name: z.string() })),
  total: z.int().min(0),
});
const membershipSchema = z.object({ isMember: z.boolean() });

interface Deps {
  service: Pick<ServiceClient, 'call'>;
  /** Returns undefined unless an account is signed in and verified. */
  getIdentity: () => string | undefined;
  log: Pick<CategoryLogger, 'info' | 'debug'>;
}

interface Settled {
  identity: string;
  isMember: boolean | null;
  finishedAt: number;
}

/** Asks the product who belongs to the material library. */
export class MaterialMembers {
  readonly #deps: Deps;
  #running: { identity: string; result: Promise<boolean | null> } | undefined;
  #settled: Settled | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns "unavailable" after any failure. */
  async searchMaterialMembers(query: MemberQuery): Promise<MemberSearchResult> {
    const startedAt = performance.now();
    const { text, page } = memberQuerySchema.parse(query);
    const result = await this.#deps.service
      .call(
        {
          method: 'GET',
          path: 'members',
          query: { text, page: String(page) },
          timeoutMs: MATERIAL_MEMBERS_REQUEST_TIMEOUT_MS,
        },
        membersSchema,
      )
      .then(
        (found): MemberSearchResult => ({ status: 'ok', ...found }),
        (): MemberSearchResult => ({ status: 'unavailable' }),
      );
    const durationMs = Math.round(performance.now() - startedAt);
    const fields = { method: 'members.list', status: result.status, durationMs };
    this.#deps.log.info('Material members searched', fields);
    return result;
  }

  /** Returns whether the account is a member, or null if that is unknown. Calls that come close together ask once. */
  async refreshMembership(): Promise<boolean | null> {
    const identity = this.#deps.getIdentity();
    if (identity === undefined) return null;
    if (this.#running?.identity === identity) return this.#running.result;
    const settled = this.#settled;
    const isFresh =
      settled?.identity === identity &&
      Date.now() - settled.finishedAt < MATERIAL_MEMBERSHIP_REFRESH_COALESCE_MS;
    if (isFresh) return settled.isMember;
    const running = { identity, result: this.#ask(identity) };
    this.#running = running;
    return running.result.finally(() => {
      if (this.#running === running) this.#running = undefined;
    });
  }

  async #ask(identity: string): Promise<boolean | null> {
    const { service, log } = this.#deps;
    const startedAt = performance.now();
    let isMember: boolean | null = null;
    try {
      ({ isMember } = await service.call({ method: 'GET', path: 'membership' }, membershipSchema));
    } catch (error) {
      log.debug('Failed to ask for the membership', { error: errorMessage(error) });
    }
    this.#settled = { identity, isMember, finishedAt: Date.now() };
    log.info('Material membership refreshed', {
      outcome: isMember === null ? 'unavailable' : 'ok',
      durationMs: Math.round(performance.now() - startedAt),
    });
    return isMember;
  }
}

import { LocalIdentityError } from '#main/auth/identity/errors.ts';
import { CodedError, errorCode, errorMessage } from '#shared/errors.ts';
import type { EmbeddedAppError, EmbeddedAppReply } from '#shared/embedded-apps/guest-bridges.ts';
import { isRecord } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { BridgeInvocation } from '#shared/market-bridge/invoke-tracker.ts';
import * as z from 'zod';
import type { BridgeHandlers, MountLease } from '../types.ts';

/** Who answers the calls of a page. */
export interface BridgeTarget {
  appId: string;
  handlers: BridgeHandlers;
  lease: MountLease;
}

interface Deps {
  /** Returns the lease under which the calling guest was opened, unless that has ended. */
  leaseOf: (guestId: number) => MountLease | undefined;
  /** Returns who serves the page at this address, or null if the guest has left its application. */
  resolveHandlers: (guestId: number, address: string) => Promise<BridgeTarget | null>;
  report: (invocation: BridgeInvocation) => void;
  log: Pick<CategoryLogger, 'warn'>;
}

const requestSchema = z.object({ method: z.string().min(1), params: z.unknown().optional() });

/** Answers what the pages of embedded applications call through `nkBridge`. */
export class BridgeCalls {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Never throws: the page gets a failure as a record. */
  async answer(guestId: number, address: string, request: unknown): Promise<EmbeddedAppReply> {
    const { success, data, error } = requestSchema.safeParse(request);
    if (!success) {
      const message = 'Invalid bridge request';
      return { ok: false, error: { code: 'INVALID_PARAMS', message, details: error.issues } };
    }
    const { method, params } = data;
    const startedAt = performance.now();
    const call = { appId: undefined as string | undefined };
    const report = (outcome: Pick<BridgeInvocation, 'ok' | 'result' | 'error'>): void =>
      this.#deps.report({
        ...outcome,
        ...call,
        method,
        params,
        origin: URL.parse(address)?.origin ?? '',
        durationMs: performance.now() - startedAt,
      });
    try {
      const result = await this.#invoke({ guestId, address, method, params }, (appId) => {
        call.appId = appId;
      });
      report({ ok: true, result });
      return { ok: true, data: result };
    } catch (error) {
      const failure = serializeEmbeddedAppBridgeError(error);
      report({ ok: false, error: failure.message });
      return { ok: false, error: failure };
    }
  }

  async #invoke(
    call: { guestId: number; address: string; method: string; params: unknown },
    onResolved: (appId: string) => void,
  ): Promise<unknown> {
    const { guestId, address, method, params } = call;
    const lease = this.#deps.leaseOf(guestId);
    if (!lease?.isCurrent()) throw new LocalIdentityError('IDENTITY_SCOPE_STALE');
    const target = await lease.invoke(() => this.#deps.resolveHandlers(guestId, address));
    if (!target) {
      const url = withoutQuery(address);
      const about = { url, method };
      this.#deps.log.warn('No embedded app resolved for guest url on bridge invoke', about);
      throw new Error(`No embedded app resolved for guest url: ${url}`);
    }
    if (target.lease !== lease) throw new LocalIdentityError('IDENTITY_SCOPE_STALE');
    onResolved(target.appId);
    const handler = Object.hasOwn(target.handlers, method) ? target.handlers[method] : undefined;
    if (!handler)
      throw new CodedError('METHOD_NOT_FOUND', { message: `Unknown method: ${method}` });
    return lease.invoke(() => handler(params));
  }
}

/** A code at the beginning of the message wins over the error's own. */
export function serializeEmbeddedAppBridgeError(error: unknown): EmbeddedAppError {
  if (!(error instanceof Error)) return { code: 'INTERNAL_ERROR', message: errorMessage(error) };
  const message = error.message || 'INTERNAL_ERROR';
  const [, leading] = /^([A-Z][A-Z\d_]+)(?::|$)/.exec(message) ?? [];
  const code = leading ?? (errorCode(error) || 'INTERNAL_ERROR');
  const details = isRecord(error) ? error.details : undefined;
  return { code, message, ...(details !== undefined && { details }) };
}

/** The query and the fragment may hold the tickets of a sign-in. */
export function withoutQuery(address: string): string {
  return address.replace(/[?#].*/s, '');
}

import { randomUUID } from 'node:crypto';
import { isDeepStrictEqual } from 'node:util';
import { ApiHttpError } from '#main/auth/api/api-http-error.ts';
import { createServiceClient, type ServiceClientOptions } from '#main/auth/api/service-client.ts';
import { LocalIdentityError } from '#main/auth/identity/errors.ts';
import type { ApiRequest } from '#main/lib/config/product-api/send-request.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { slotOccurrencesPath } from '#shared/scheduled-tasks/slot-protocol.ts';
import type { AdmissionEndpoint } from './admission-endpoint.ts';
import type { AdmissionContext } from './admission-record.ts';
import {
  parseSlotOccurrence,
  readAdmissionErrorPayload,
  readResponseLogFields,
  type SlotOccurrence,
} from './slot-responses.ts';

export type SlotResult =
  | { kind: 'occurrence'; occurrence: SlotOccurrence; httpStatus: number; requestId: string }
  | ({ kind: 'refused'; httpStatus: number } & ReturnType<typeof readAdmissionErrorPayload>)
  | { kind: 'availability_error' };

export interface SlotCallOptions {
  signal: AbortSignal;
  /** The call fails instead of reaching the server under another account. */
  expectedContext: AdmissionContext;
}

interface Deps {
  getEndpoint: () => AdmissionEndpoint;
  getContext: () => AdmissionContext | undefined;
  createSession?: ServiceClientOptions['createSession'];
  now: () => number;
  log: CategoryLogger;
}

const requestTimeoutMs = 10_000;

/** Calls the slot service. A transport failure rejects; every answer of the server is a `SlotResult`. */
export class ScheduledTaskSlotClient {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  getContext(): AdmissionContext | undefined {
    return this.#deps.getContext();
  }

  getEndpoint(): AdmissionEndpoint {
    return this.#deps.getEndpoint();
  }

  register(body: unknown, options: SlotCallOptions): Promise<SlotResult> {
    return this.#call({ method: 'POST', path: slotOccurrencesPath, json: body }, options);
  }

  query(occurrenceId: string, options: SlotCallOptions): Promise<SlotResult> {
    return this.#call({ method: 'GET', path: `${slotOccurrencesPath}/${occurrenceId}` }, options);
  }

  requeue(
    occurrenceId: string,
    body: { execute_at: string; not_started: true },
    options: SlotCallOptions,
  ): Promise<SlotResult> {
    const path = `${slotOccurrencesPath}/${occurrenceId}/requeue`;
    return this.#call({ method: 'POST', path, json: body }, options);
  }

  async #call(request: ApiRequest, options: SlotCallOptions): Promise<SlotResult> {
    const { now, log } = this.#deps;
    const requestId = randomUUID();
    const sentAt = now();
    const answer = await this.#send(
      { ...request, headers: { 'X-Request-Id': requestId } },
      options,
    );
    if (!answer) return { kind: 'availability_error' };
    const receivedAt = now();
    const { status: httpStatus, data } = answer;
    const headers = { get: () => answer.requestId ?? null };
    const fields = readResponseLogFields(data, headers, requestId, sentAt, receivedAt);
    log.info('Scheduled task slot response', { requestId, httpStatus, ...fields });
    if (httpStatus >= 400)
      return { kind: 'refused', httpStatus, ...readAdmissionErrorPayload(data) };
    const occurrence = parseSlotOccurrence(data, sentAt, receivedAt);
    if (!occurrence) return { kind: 'availability_error' };
    return { kind: 'occurrence', occurrence, httpStatus, requestId };
  }

  async #send(request: ApiRequest, { signal, expectedContext }: SlotCallOptions) {
    const endpoint = this.getEndpoint();
    if (endpoint.kind !== 'ready') return undefined;
    const { createSession } = this.#deps;
    const { baseUrl } = endpoint;
    const client = createServiceClient({ baseUrl, timeoutMs: requestTimeoutMs, createSession });
    const assertCurrent = (): void => {
      if (isDeepStrictEqual(this.getContext(), expectedContext)) return;
      throw new LocalIdentityError('IDENTITY_SCOPE_STALE');
    };
    try {
      return await client.send({ ...request, signal, assertCurrent });
    } catch (error) {
      if (!(error instanceof ApiHttpError)) throw error;
      return { status: error.status, data: error.payload, requestId: error.requestId };
    }
  }
}

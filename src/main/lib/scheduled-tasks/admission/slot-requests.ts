import { backoffDelay } from '#shared/async/backoff.ts';
import { errorMessage } from '#shared/errors.ts';
import { parseJson } from '#shared/json.ts';
import {
  type AdmissionContext,
  type AdmissionFields,
  type AdmissionRow,
  clearedWaitFields,
  isTerminalStatus,
  isWaiting,
  storedMissReason,
} from './admission-record.ts';
import type { AdmissionTransitions, AdmissionTransitionsDeps } from './admission-transitions.ts';
import type { ScheduledTaskSlotClient, SlotCallOptions, SlotResult } from './slot-client.ts';
import type { SlotOccurrence } from './slot-responses.ts';

export interface SlotRequestsDeps extends AdmissionTransitionsDeps {
  slotClient: ScheduledTaskSlotClient;
  /** Throws once the identity that the service works for is gone. */
  assertCurrent: () => void;
  random: () => number;
  now: () => number;
}

const minPollDelayMs = 1000;
const retryBackoff = { firstMs: 5000, maxMs: 60_000, spread: [0.5, 1] } as const;

/** Sends the request that an admission record needs next, and applies the answer to the record. */
export class SlotRequests {
  readonly #deps: SlotRequestsDeps;
  readonly #transitions: AdmissionTransitions;

  constructor(deps: SlotRequestsDeps, transitions: AdmissionTransitions) {
    this.#deps = deps;
    this.#transitions = transitions;
  }

  /** Resolves once the answer has been applied or dropped. It rejects only if the database fails. */
  async performRequest(pending: AdmissionRow, expectedContext: AdmissionContext): Promise<void> {
    const { repository, recordAdmission, now, log } = this.#deps;
    const { inflight } = this.#transitions;
    const row = this.#markStarted(pending);
    if (!row) return;
    const controller = new AbortController();
    inflight.set(row.id, controller);
    recordAdmission(row, { operation: 'attempted', at: now() });
    const options = { signal: controller.signal, expectedContext };
    const result = await this.#send(row, options).catch((error: unknown): SlotResult => {
      log.warn('Failed to reach the scheduled task slot service', { error: errorMessage(error) });
      return { kind: 'availability_error' };
    });
    if (inflight.get(row.id) === controller) inflight.delete(row.id);
    if (!this.#isCurrent()) controller.abort('identity-expired');
    if (controller.signal.aborted) return;
    const current = repository.findById(row.id);
    if (current && isWaiting(current)) this.#apply(current, result);
  }

  #markStarted(row: AdmissionRow): AdmissionRow | undefined {
    if (row.occurrenceId !== null) return row;
    if (parseJson(row.requestBody ?? '') === undefined) {
      this.#transitions.finishMissed(row, 'invalid_local_request');
      return undefined;
    }
    const requestStartedAt = row.requestStartedAt ?? this.#deps.now();
    return this.#transitions.update(row, 'registering', { requestStartedAt, nextRetryAt: null });
  }

  #send(row: AdmissionRow, options: SlotCallOptions): Promise<SlotResult> {
    const { slotClient } = this.#deps;
    const { state, occurrenceId, executeAtRaw, requestBody } = row;
    if (occurrenceId === null) return slotClient.register(parseJson(requestBody ?? ''), options);
    if (state !== 'requeueing') return slotClient.query(occurrenceId, options);
    const body = { execute_at: executeAtRaw ?? '', not_started: true } as const;
    return slotClient.requeue(occurrenceId, body, options);
  }

  #apply(row: AdmissionRow, result: SlotResult): void {
    if (result.kind === 'availability_error') return this.#retry(row, { lastHttpStatus: null });
    const diagnostics = { requestId: result.requestId ?? null, lastHttpStatus: result.httpStatus };
    if (result.kind === 'occurrence') return this.#accept(row, result.occurrence, diagnostics);

    const { slotClient, now } = this.#deps;
    const { httpStatus, errorCode = null, nextPollAtMs = 0 } = result;
    const failure = { ...diagnostics, lastErrorCode: errorCode };
    const isRegistration = row.occurrenceId === null;
    const hasNoService =
      httpStatus === 404 && slotClient.getEndpoint().registerNotFoundMode === 'local';
    if (errorCode === 'poll_too_early') {
      const nextRetryAt = this.#toPollTime(nextPollAtMs, row.clockOffsetMs);
      this.#transitions.update(row, row.state, { ...failure, nextRetryAt });
    } else if (isRegistration && errorCode === 'too_late') {
      this.#transitions.prepareLateRegistrationLocal(row, now(), diagnostics, true);
    } else if (isRegistration && hasNoService) {
      this.#transitions.activateLocalStrategyWait(row, slotClient.getContext());
    } else if (isTerminalStatus(httpStatus)) {
      this.#transitions.finishMissed(row, storedMissReason(failure), diagnostics);
    } else this.#retry(row, failure);
  }

  #accept(row: AdmissionRow, occurrence: SlotOccurrence, diagnostics: AdmissionFields): void {
    const { occurrenceId, clockOffsetMs } = occurrence;
    const answered = {
      ...clearedWaitFields,
      ...diagnostics,
      occurrenceId,
      clockOffsetMs,
      waitingPrevious: row.waitingPrevious,
      lastErrorCode: null,
      retryCount: 0,
    };
    if (occurrence.status === 'queued') {
      const nextPollAt = this.#toPollTime(occurrence.nextPollAtMs, clockOffsetMs);
      this.#transitions.update(row, 'queued', { ...answered, nextPollAt });
    } else if (occurrence.status === 'granted') {
      const { executeAt, expiresAt } = occurrence;
      this.#transitions.update(row, 'granted', {
        ...answered,
        executeAt: executeAt.ceilMs,
        executeAtRaw: executeAt.raw,
        expiresAt: expiresAt.floorMs,
        expiresAtRaw: expiresAt.raw,
      });
    } else {
      const executeAtRaw = occurrence.executeAt?.raw ?? row.executeAtRaw;
      const nextRetryAt = this.#deps.now() + minPollDelayMs;
      this.#transitions.update(row, 'requeueing', { ...answered, executeAtRaw, nextRetryAt });
    }
  }

  /** An unreachable server must not cost the user a run, so the record also becomes eligible to run locally. */
  #retry(row: AdmissionRow, fields: AdmissionFields): void {
    const { now, random } = this.#deps;
    const delayMs = backoffDelay(row.retryCount, { ...retryBackoff, random });
    this.#transitions.update(row, row.state, {
      lastErrorCode: 'availability_error',
      ...fields,
      fallbackEligible: true,
      // A fallback time that has passed while the server queued us must not make the run look overdue.
      fallbackAt: Math.max(row.fallbackAt ?? row.scheduledAt, row.fallbackEligible ? 0 : now()),
      retryCount: row.retryCount + 1,
      nextRetryAt: now() + Math.round(delayMs),
    });
  }

  #toPollTime(serverTime: number, clockOffsetMs: number | null): number {
    return Math.max(serverTime - (clockOffsetMs ?? 0), this.#deps.now() + minPollDelayMs);
  }

  #isCurrent(): boolean {
    try {
      this.#deps.assertCurrent();
      return true;
    } catch {
      return false;
    }
  }
}

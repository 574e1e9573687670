import { delay } from '#shared/async/abort.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { unknownOutcomeAdvice } from './unfinished-change.ts';

export interface ThrottleOptions {
  log: CategoryLogger;
  signal?: AbortSignal;
  /** Waits between attempts. */
  wait?: typeof delay;
  /** Tells whether a refusal other than 429 means that the service wants fewer requests. */
  isThrottled?: (response: Response) => Promise<boolean>;
}

const fallbackDelaysMs = [1000, 3000, 8000];
/** A longer wait is left to the caller, who can say so to the user. */
const maxDelayMs = 30_000;

/**
 * Repeats a request that the service refused because of its load, after the time that the service names. Returns the
 * last response once the retries are used up or the wait would be too long. If a change gets no answer, the error says
 * that it may have taken effect.
 */
export async function sendWithThrottling(
  send: () => Promise<Response>,
  isReadOnly: boolean,
  { log, signal, wait = delay, isThrottled = async () => false }: ThrottleOptions,
): Promise<Response> {
  const attempt = async (): Promise<Response> => {
    try {
      return await send();
    } catch (error) {
      if (isReadOnly || signal?.aborted) throw error;
      throw new Error(`${errorMessage(error)}. ${unknownOutcomeAdvice}`, { cause: error });
    }
  };
  for (const fallbackMs of fallbackDelaysMs) {
    const response = await attempt();
    const { status } = response;
    // A server that failed may have carried out a change.
    const hasFailed = isReadOnly && [500, 502, 503, 504].includes(status);
    if (status !== 429 && !hasFailed && !(await isThrottled(response))) return response;
    const delayMs = readRetryAfter(response) ?? fallbackMs;
    if (delayMs > maxDelayMs) return response;
    await response.body?.cancel();
    log.warn('Service asks for fewer requests', { status, delayMs });
    await wait(delayMs, signal);
  }
  return attempt();
}

/** Reads the header as seconds or as a date. Returns milliseconds. */
export function readRetryAfter(response: Response, now = Date.now()): number | undefined {
  const value = response.headers.get('retry-after')?.trim();
  if (!value) return undefined;
  if (/^\d+$/.test(value)) return Number(value) * 1000;
  const date = Date.parse(value);
  return Number.isNaN(date) ? undefined : Math.max(0, date - now);
}

import { delay } from '#shared/async/abort.ts';

/** A sign-in in which the user scans a code with a phone. */
export interface QrFlow<Code, Answer extends string> {
  /** Gets a new code. */
  start: () => Promise<{ code: Code; lifetimeMs?: number }>;
  /** Asks how far the user is. The platform may replace the code meanwhile. */
  poll: (code: Code) => Promise<{ answer: Answer; pauseMs: number; code?: Code }>;
  /** The answers after which nothing changes any more. */
  finalAnswers: readonly Answer[];
  /** The answer that stands for a code whose lifetime is over. */
  expired: Answer;
  /** How often an expired code is replaced without asking the user. */
  renewals?: number;
}

export type QrStep<Code, Answer extends string> =
  | { state: 'loading' | 'refreshed'; code?: undefined }
  | { state: 'waiting' | Answer; code: Code }
  | { state: 'error'; error: unknown; code?: undefined };

/** A single failed question can be a moment without a network. */
const maxFailures = 3;
const pauseAfterFailureMs = 2000;

/** Runs the sign-in until its end and yields each step. */
export async function* followQrFlow<Code, Answer extends string>(
  flow: QrFlow<Code, Answer>,
  signal: AbortSignal,
): AsyncGenerator<QrStep<Code, Answer>, void> {
  const { expired, renewals = 0 } = flow;
  yield { state: 'loading' };
  try {
    for (let attempt = 0; ; attempt += 1) {
      const { code, lifetimeMs = Infinity } = await flow.start();
      yield { state: 'waiting', code };
      const last = yield* pollUntilEnd(flow, code, Date.now() + lifetimeMs, signal);
      if (last !== expired || attempt >= renewals) return;
      yield { state: 'refreshed' };
    }
  } catch (error) {
    if (!signal.aborted) yield { state: 'error', error };
  }
}

/** Yields each answer and returns the last one. */
async function* pollUntilEnd<Code, Answer extends string>(
  { poll, finalAnswers, expired }: QrFlow<Code, Answer>,
  firstCode: Code,
  endsAt: number,
  signal: AbortSignal,
): AsyncGenerator<{ state: Answer; code: Code }, Answer> {
  let code = firstCode;
  let failures = 0;
  for (;;) {
    signal.throwIfAborted();
    let pauseMs = pauseAfterFailureMs;
    try {
      const step = Date.now() < endsAt ? await poll(code) : { answer: expired, pauseMs: 0, code };
      failures = 0;
      pauseMs = step.pauseMs;
      code = step.code ?? code;
      yield { state: step.answer, code };
      if (finalAnswers.includes(step.answer)) return step.answer;
    } catch (error) {
      failures += 1;
      if (failures === maxFailures) throw error;
    }
    await delay(pauseMs, signal);
  }
}

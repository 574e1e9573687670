import type * as z from 'zod';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import type { CapabilityContext } from '../runtime/app-runtime.ts';

/** An answer without events tells the worker that the stream is still open. */
const maxEventWaitMs = 20_000;
/** The answer has to arrive before the worker gives up. */
const deadlineReserveMs = 1000;

type Call = Pick<CapabilityContext, 'signal' | 'deadlineAt'>;

/** Returns how long the host may take for the answer to a call. */
export function remainingMsOf({ deadlineAt }: Pick<Call, 'deadlineAt'>): number {
  return Math.max(0, deadlineAt - Date.now() - deadlineReserveMs);
}

/** Returns a signal that ends the wait for the next event in time. */
export function untilAnswerIsDue(call: Call): AbortSignal {
  const wait = AbortSignal.timeout(Math.min(maxEventWaitMs, remainingMsOf(call)));
  return AbortSignal.any([call.signal, wait]);
}

/** Returns the value as the schema reads it. Throws `INVALID_REQUEST` with the message of the schema, or this one. */
export function readRequest<Schema extends z.ZodType>(
  schema: Schema,
  value: unknown,
  message?: string,
): z.infer<Schema> {
  const { success, data, error } = schema.safeParse(value);
  if (success) return data;
  const [issue] = error.issues;
  const param = issue?.path.join('.');
  throw invalidRequest(message ?? issue?.message ?? 'Invalid request', param || undefined);
}

export function invalidRequest(message: string, param?: string): AgentCapabilityError {
  return new AgentCapabilityError('INVALID_REQUEST', message, { param });
}

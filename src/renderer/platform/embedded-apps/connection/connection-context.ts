import type { RequestLimits } from '#shared/embedded-apps/options.ts';
import type { MessageBudget } from './message-budget.ts';
import type { ConnectionHooks } from './types.ts';

/** What the parts of one connection share. */
export interface ConnectionContext {
  readonly limits: RequestLimits;
  readonly hooks: ConnectionHooks;
  readonly budget: MessageBudget;
  isOpen(): boolean;
  /** Closes the connection because of a failure. Only the first one counts. */
  fail(error: unknown): void;
  /** Reports a failure after which the connection stays open. */
  report(error: Error): void;
}

export function smallestMessageLimit(
  { limits, hooks }: ConnectionContext,
  method: string | undefined,
): number {
  const methodLimit = method === undefined ? undefined : hooks.outgoingMessageLimit?.(method);
  return Math.min(limits.maxMessageBytes, methodLimit ?? Infinity);
}

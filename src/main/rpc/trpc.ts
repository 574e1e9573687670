import { initTRPC } from '@trpc/server';
import {
  assertLocalIdentityScope,
  captureLocalIdentityScope,
  runWithChatIdentityScope,
  waitForChatIdentityScope,
} from '#main/auth/identity/scope.ts';
import type { Sender } from '#platform/shell/api.ts';
import { hasErrorCode } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import { errorFormatter } from './errors.ts';

export interface RpcContext {
  /** The calling document. It is absent for calls from the main process. */
  caller?: Sender;
  /** The identity that the page displayed when it made the call. */
  expectedScope?: LocalIdentityScope;
}

/** The channel preserves values such as dates. Without a transformer, the client's types would assume JSON. */
const transformer = {
  serialize: (value: unknown) => value,
  deserialize: (value: unknown) => value,
};

const t = initTRPC.context<RpcContext>().create({ errorFormatter, isDev: false, transformer });

export const { router } = t;

export const publicProcedure = t.procedure;

/**
 * A procedure for the data of one identity. It runs in the caller's scope (`ctx.scope`) and fails if that
 * identity is no longer active when it returns.
 */
export const identityProcedure = publicProcedure.use(async ({ ctx, next, type, signal }) => {
  const scope = captureLocalIdentityScope(ctx.expectedScope);
  const run = () => runWithChatIdentityScope(scope, () => next({ ctx: { scope } }));
  const result = await run();
  if (!result.ok) return result;
  assertLocalIdentityScope(scope);
  if (type !== 'subscription') return result;
  const restart = async (): Promise<AsyncIterable<unknown>> => {
    const again = await run();
    if (!again.ok) throw again.error;
    return again.data as AsyncIterable<unknown>;
  };
  const items = result.data as AsyncIterable<unknown>;
  return { ...result, data: iterateAcrossPauses(scope, items, restart, signal) };
});

/**
 * A page stays open while its identity is paused, for example by an attempt to switch to another one. Its subscriptions
 * wait meanwhile. One that has failed, because it read the identity's data, begins again.
 */
async function* iterateAcrossPauses(
  scope: LocalIdentityScope,
  first: AsyncIterable<unknown>,
  restart: () => Promise<AsyncIterable<unknown>>,
  signal: AbortSignal | undefined,
): AsyncGenerator<unknown> {
  for (let items = first; ; items = await restart()) {
    try {
      yield* iterateInScope(scope, items, signal);
      return;
    } catch (error) {
      if (!hasErrorCode(error, 'IDENTITY_AUTHORIZATION_PAUSED')) throw error;
      await waitForChatIdentityScope(scope, signal);
    }
  }
}

/** A generator's body runs in the context of its reader, so each step has to enter the scope again. */
async function* iterateInScope(
  scope: LocalIdentityScope,
  items: AsyncIterable<unknown>,
  signal: AbortSignal | undefined,
): AsyncGenerator<unknown> {
  const iterator = items[Symbol.asyncIterator]();
  try {
    for (;;) {
      const step = await runWithChatIdentityScope(scope, () => iterator.next());
      if (step.done) return;
      await waitForChatIdentityScope(scope, signal);
      yield step.value;
    }
  } finally {
    await runWithChatIdentityScope(scope, () => iterator.return?.());
  }
}

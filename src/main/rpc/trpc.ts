import { initTRPC } from '@trpc/server';
import {
  assertLocalIdentityScope,
  captureLocalIdentityScope,
  runWithChatIdentityScope,
} from '#main/auth/identity/scope.ts';
import type { Sender } from '#platform/shell/api.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import { errorFormatter } from './errors.ts';

export interface RpcContext {
  /** The document that asks; absent when the main process itself does. */
  caller?: Sender;
  /** The identity the page showed when it asked. */
  expectedScope?: LocalIdentityScope;
}

/** The channel carries values as they are, dates included; without this, pages would expect JSON. */
const transformer = {
  serialize: (value: unknown) => value,
  deserialize: (value: unknown) => value,
};

const t = initTRPC.context<RpcContext>().create({ errorFormatter, isDev: false, transformer });

export const { router } = t;

export const publicProcedure = t.procedure;

/**
 * For data of one identity: the call runs under the scope it was made for (`ctx.scope`), and its answer
 * counts only while that identity is still the active one.
 */
export const identityProcedure = publicProcedure.use(async ({ ctx, next, type }) => {
  const scope = captureLocalIdentityScope(ctx.expectedScope);
  const result = await runWithChatIdentityScope(scope, () => next({ ctx: { scope } }));
  if (!result.ok) return result;
  assertLocalIdentityScope(scope);
  if (type !== 'subscription') return result;
  return { ...result, data: underScope(scope, result.data as AsyncIterable<unknown>) };
});

/** A generator's body runs where it is read, so each step has to be put under the scope again. */
async function* underScope(
  scope: LocalIdentityScope,
  items: AsyncIterable<unknown>,
): AsyncGenerator<unknown> {
  const iterator = items[Symbol.asyncIterator]();
  try {
    for (;;) {
      const step = await runWithChatIdentityScope(scope, () => iterator.next());
      if (step.done) return;
      assertLocalIdentityScope(scope);
      yield step.value;
    }
  } finally {
    await runWithChatIdentityScope(scope, () => iterator.return?.());
  }
}

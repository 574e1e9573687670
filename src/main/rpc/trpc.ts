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
export const identityProcedure = publicProcedure.use(async ({ ctx, next, type }) => {
  const scope = captureLocalIdentityScope(ctx.expectedScope);
  const result = await runWithChatIdentityScope(scope, () => next({ ctx: { scope } }));
  if (!result.ok) return result;
  assertLocalIdentityScope(scope);
  if (type !== 'subscription') return result;
  return { ...result, data: iterateInScope(scope, result.data as AsyncIterable<unknown>) };
});

/** A generator's body runs in the context of its reader, so each step has to enter the scope again. */
async function* iterateInScope(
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

import * as z from 'zod';
import { runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { getAppleConnectors } from '#main/lib/app-connectors/apple/apple.ts';
import { eventStream } from '#shared/async/event-stream.ts';
import { identityProcedure, router } from './trpc.ts';

/** The connectors that let agents use macOS's own applications. */
export default router({
  /** Yields the connectors' status, and again after each change. */
  status: identityProcedure.subscription(async function* ({ ctx, signal }) {
    const apple = getAppleConnectors();
    const read = () => runWithChatIdentityScope(ctx.scope, () => apple.getAppleConnectorsStatus());
    const changes = eventStream(apple.onChanged, signal);
    yield await read();
    for await (const _change of changes) yield await read();
  }),

  /** Switching one on makes macOS ask the user whether the application may control the other one. */
  setEnabled: identityProcedure
    .input(z.object({ id: z.string().max(100), isEnabled: z.boolean() }))
    .mutation(({ input: { id, isEnabled } }) =>
      isEnabled
        ? getAppleConnectors().enableAppleConnector(id)
        : getAppleConnectors().disableAppleConnector(id),
    ),
});

import { runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { getComputerUseConnector } from '#main/lib/mcp/computer-use/start.ts';
import { eventStream } from '#shared/async/event-stream.ts';
import { identityProcedure, router } from './trpc.ts';

export const computerUseProcedures = router({
  /** Yields the connector's status, and again after each change. */
  status: identityProcedure.subscription(async function* ({ ctx, signal }) {
    const connector = getComputerUseConnector();
    const read = () =>
      runWithChatIdentityScope(ctx.scope, () => connector.getComputerUseConnectorStatus());
    const changes = eventStream(connector.onChanged, signal);
    yield await read();
    for await (const _change of changes) yield await read();
  }),

  /** Installs the runtime if need be, and enables the connector. */
  install: identityProcedure.mutation(() =>
    getComputerUseConnector().installComputerUseConnector(),
  ),

  disable: identityProcedure.mutation(() =>
    getComputerUseConnector().disableComputerUseConnector(),
  ),
});

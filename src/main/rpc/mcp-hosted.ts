import * as z from 'zod';
import { capturePublicConnectorMarketContext } from '#main/lib/extensions/skill-hub/market-context.ts';
import { getHostedConnectors } from '#main/lib/mcp/gateway-providers/hosted/hosted-connectors.ts';
import { hubResourceIdSchema } from '#shared/skill-hub/connector-records.ts';
import { identityProcedure } from './trpc.ts';

/** The applications of the hosted provider. They are part of the router `mcp`. */
export const mcpHostedProcedures = {
  listComposioConnectors: identityProcedure.query(() =>
    getHostedConnectors().composio.list(capturePublicConnectorMarketContext()),
  ),

  installComposioConnector: identityProcedure
    .input(z.object({ id: hubResourceIdSchema }))
    .mutation(({ input }) =>
      getHostedConnectors().composio.install(input.id, capturePublicConnectorMarketContext()),
    ),

  setComposioConnectorEnabled: identityProcedure
    .input(z.object({ installId: z.string().min(1).max(200), enabled: z.boolean() }))
    .mutation(({ input }) =>
      getHostedConnectors().composio.setEnabled(input.installId, input.enabled),
    ),

  /** Connects the provider anew. Returns whether its applications are available now. */
  reinitializeComposioRuntime: identityProcedure.mutation(() =>
    getHostedConnectors().client.reinitializeComposioRuntime(),
  ),
};

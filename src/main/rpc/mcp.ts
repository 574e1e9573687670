import * as z from 'zod';
import { getMcpRuntime } from '#main/lib/mcp/mcp-runtime.ts';
import { eventStream } from '#shared/async/event-stream.ts';
import { mcpServerConfigSchema, serverConfigEditSchema } from '#shared/mcp/server-config.ts';
import { getFileViewerCatalog } from '#main/lib/mcp/file-viewer-catalog.ts';
import { identityProcedure, router } from './trpc.ts';

const serverName = z.string().trim().min(1).max(100);

export const mcpProcedures = router({
  /** Yields the user's connectors with their states, and again after each change. */
  servers: identityProcedure.subscription(async function* ({ ctx, signal }) {
    const { service } = getMcpRuntime();
    const changes = eventStream(service.onChanged, signal);
    yield service.getServers(ctx.scope);
    for await (const _change of changes) yield service.getServers(ctx.scope);
  }),

  getFileViewerCatalog: identityProcedure.query(() => getFileViewerCatalog()),

  createCustomMcpServer: identityProcedure
    .input(z.object({ serverName, config: mcpServerConfigSchema }))
    .mutation(async ({ ctx, input }) => {
      await getMcpRuntime().service.createCustomMcpServer(
        ctx.scope,
        input.serverName,
        input.config,
      );
    }),

  updateCustomMcpServer: identityProcedure
    .input(z.object({ serverName, newConfig: serverConfigEditSchema }))
    .mutation(async ({ ctx, input }) => {
      await getMcpRuntime().service.updateCustomMcpServer(
        ctx.scope,
        input.serverName,
        input.newConfig,
      );
    }),

  removeServer: identityProcedure.input(z.object({ serverName })).mutation(({ ctx, input }) => {
    getMcpRuntime().service.removeServer(ctx.scope, input.serverName);
  }),

  setServerEnabled: identityProcedure
    .input(z.object({ serverName, enabled: z.boolean() }))
    .mutation(({ ctx, input }) => {
      getMcpRuntime().service.setServerEnabled(ctx.scope, input.serverName, input.enabled);
    }),

  reconnectServer: identityProcedure
    .input(z.object({ serverName }))
    .mutation(async ({ ctx, input }) => {
      await getMcpRuntime().service.reconnectServer(ctx.scope, input.serverName);
    }),

  setConnectorToolEnabled: identityProcedure
    .input(z.object({ serverName, toolName: z.string(), enabled: z.boolean() }))
    .mutation(({ ctx, input }) => {
      const { serverName: name, toolName, enabled } = input;
      getMcpRuntime().service.setConnectorToolEnabled(ctx.scope, name, toolName, enabled);
    }),
});

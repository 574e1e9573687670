import * as z from 'zod';
import { getLogger } from '#main/lib/logging/logger.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { getConnectorManagementAccessPolicySnapshot } from '#main/lib/mcp/access/management-policy.ts';
import { selectApiKeyConnectorPackage } from '#main/lib/mcp/connector-service/api-key-package.ts';
import { getAllMcpConfig } from '#main/lib/mcp/connector-service/config-groups.ts';
import { getFileViewerCatalog } from '#main/lib/mcp/file-viewer-catalog.ts';
import { getMcpRuntime } from '#main/lib/mcp/mcp-runtime.ts';
import { getRecommended } from '#main/lib/mcp/markets/recommended/recommended.ts';
import { eventStream } from '#shared/async/event-stream.ts';
import { mapBuiltinConnectorStatesToBridgeItems } from '#shared/mcp/connector-bridge/builtin-connectors.ts';
import { toBridgeAccessPolicy } from '#shared/mcp/connector-bridge/status-items.ts';
import { mcpServerConfigSchema, serverConfigEditSchema } from '#shared/mcp/server-config.ts';
import type { McpStatusSnapshot } from '#shared/mcp/status-snapshot.ts';
import { mcpHostedProcedures } from './mcp-hosted.ts';
import { mcpMarketProcedures } from './mcp-markets.ts';
import { identityProcedure, router } from './trpc.ts';

const serverName = z.string().trim().min(1).max(100);
const connector = z.object({ serverName });
const onConnector = identityProcedure.input(connector);
const linkedConnector = connector.extend({ entry: z.record(z.string(), z.unknown()) });
const maxConfigCharacters = 1024 * 1024;
const configText = z.string().max(maxConfigCharacters);

const getService = () => getMcpRuntime().service;

/** The user's connectors. */
export const mcpProcedures = router({
  ...mcpMarketProcedures,
  ...mcpHostedProcedures,

  /** Yields the user's connectors with their states, and again after each change. */
  servers: identityProcedure.subscription(async function* ({ ctx, signal }) {
    const service = getService();
    const changes = eventStream(service.onChanged, signal);
    yield service.getServers(ctx.scope);
    for await (const _change of changes) yield service.getServers(ctx.scope);
  }),

  /** Yields a short, versioned snapshot whenever a status changes. */
  statusSnapshots: identityProcedure.subscription(async function* ({ ctx, signal }) {
    yield* eventStream<McpStatusSnapshot>(
      (listener) => getService().snapshots.subscribe(ctx.scope, listener),
      signal,
    );
  }),

  getMcpStatusSnapshot: identityProcedure.query(({ ctx }) =>
    getService().snapshots.getStatusSnapshot(ctx.scope),
  ),

  getAllMcpConfig: identityProcedure.query(({ ctx }) =>
    getAllMcpConfig(getMcpRuntime().identityConnectorConfigOwner.catalog(ctx.scope).connectors),
  ),

  /** Says which sources of connectors the account may use. */
  getConnectorAccess: identityProcedure.query(() =>
    toBridgeAccessPolicy(getConnectorManagementAccessPolicySnapshot()),
  ),

  getFileViewerCatalog: identityProcedure.query(() => getFileViewerCatalog()),

  createCustomMcpServer: identityProcedure
    .input(connector.extend({ config: mcpServerConfigSchema }))
    .mutation(async ({ ctx, input: { serverName: name, config } }) => {
      const result = await getService().createCustomMcpServer(ctx.scope, name, config);
      getService().customServers.noteTypedValues(ctx.scope, name, config);
      return result;
    }),

  /** Creates the connector if there is none of that name. `isTyped` says that the values come from the user. */
  updateCustomMcpServer: identityProcedure
    .input(connector.extend({ newConfig: serverConfigEditSchema, isTyped: z.boolean().optional() }))
    .mutation(async ({ ctx, input: { serverName: name, newConfig, isTyped } }) => {
      const { customServers } = getService();
      const result = await customServers.saveCustomMcpServer(ctx.scope, name, newConfig);
      if (isTyped) customServers.noteTypedValues(ctx.scope, name, newConfig);
      return result;
    }),

  getCustomMcpEditConfig: onConnector.query(({ ctx, input }) =>
    getService().customServers.getCustomMcpEditConfig(ctx.scope, input.serverName),
  ),

  applyGuidedSetupConfig: identityProcedure
    .input(connector.extend({ text: configText }))
    .mutation(({ ctx, input }) =>
      getService().customServers.applyGuidedSetupConfig(ctx.scope, input.serverName, input.text),
    ),

  /** Says what a link proposes, and whether it would change a connector that the user has. */
  inspectMcpDeeplink: identityProcedure
    .input(linkedConnector)
    .query(({ ctx, input }) =>
      getService().customServers.inspectMcpDeeplink(ctx.scope, input.serverName, input.entry),
    ),
  /** Applies the proposal. `isChange` is what the user has agreed to. */
  confirmMcpDeeplink: identityProcedure
    .input(linkedConnector.extend({ isChange: z.boolean() }))
    .mutation(({ ctx, input: { serverName: name, entry, isChange } }) =>
      getService().customServers.confirmCustomMcpDeeplink(ctx.scope, name, entry, isChange),
    ),

  /** Says what an import of the text would add. */
  inspectMcpConfigImport: identityProcedure
    .input(z.object({ text: configText }))
    .query(({ ctx, input }) => getService().imports.inspectMcpConfigImport(ctx.scope, input.text)),

  importMcpConfig: identityProcedure
    .input(z.object({ text: configText, includeServerNames: z.array(z.string()).optional() }))
    .mutation(({ ctx, input }) =>
      getService().imports.importMcpConfig(ctx.scope, input.text, {
        conflictStrategy: 'target-wins',
        reservedServerStrategy: 'skip',
        credentialStrategy: 'preserve',
        includeServerNames: input.includeServerNames && new Set(input.includeServerNames),
      }),
    ),

  /** Lets the user choose the package of a connector with an API key. Returns null if they cancel. */
  selectApiKeyConnectorPackage: identityProcedure
    .input(z.object({ replaceName: serverName.optional() }))
    .mutation(({ ctx, input }) => {
      const { apiKeyConnectorWorkflow: workflow } = getService();
      const { dialogs } = getShell();
      return selectApiKeyConnectorPackage(ctx.scope, input, { dialogs, workflow });
    }),

  /** Stores the chosen package's connector once its server has accepted the key. */
  saveApiKeyConnector: identityProcedure
    .input(z.object({ selectionId: z.uuid(), parameters: z.record(z.string(), z.string()) }))
    .mutation(({ ctx, input }) =>
      getService().apiKeyConnectorWorkflow.save(ctx.scope, input.selectionId, input.parameters),
    ),

  /** Null removes a key; keys that are left out are kept. */
  updateConnectorApiKeys: identityProcedure
    .input(connector.extend({ parameters: z.record(z.string(), z.string().nullable()) }))
    .mutation(({ ctx, input }) =>
      getService().apiKeyConnectorWorkflow.updateKeys(
        ctx.scope,
        input.serverName,
        input.parameters,
      ),
    ),

  removeServer: onConnector.mutation(({ ctx, input }) =>
    getService().removeServer(ctx.scope, input.serverName),
  ),

  setServerEnabled: identityProcedure
    .input(connector.extend({ enabled: z.boolean(), expectedMarketId: z.string().optional() }))
    .mutation(({ ctx, input }) => {
      const { serverName: name, enabled, expectedMarketId } = input;
      return getService().setServerEnabled(ctx.scope, name, enabled, undefined, expectedMarketId);
    }),

  reconnectServer: onConnector.mutation(({ ctx, input }) =>
    getService().reconnectServer(ctx.scope, input.serverName),
  ),

  refreshMcpStatus: identityProcedure.mutation(({ ctx }) => getService().refreshStatus(ctx.scope)),

  /** Returns when the user has finished signing in in the browser, or has cancelled. */
  startMcpAdaptorAuth: identityProcedure
    .input(connector.extend({ trigger: z.string().max(100).optional() }))
    .mutation(({ ctx, input: { serverName: name, trigger }, signal }) =>
      getService().signIn.startAuth(ctx.scope, name, { trigger, signal }),
    ),

  cancelMcpAuth: onConnector.mutation(({ ctx, input }) => {
    getService().signIn.cancelAuth(ctx.scope, input.serverName);
  }),

  /** Signs the user out of the connector. */
  clearMcpAuthToken: onConnector.mutation(({ ctx, input }) =>
    getService().signIn.clearAuthToken(ctx.scope, input.serverName),
  ),

  setConnectorToolEnabled: identityProcedure
    .input(connector.extend({ toolName: z.string(), enabled: z.boolean() }))
    .mutation(({ ctx, input }) => {
      const { serverName: name, toolName, enabled } = input;
      return getService().setConnectorToolEnabled(ctx.scope, name, toolName, enabled);
    }),

  checkMcpEnableConflict: identityProcedure
    .input(z.object({ connectorId: z.string().min(1) }))
    .query(({ ctx, input }) =>
      getService().conflicts.checkMcpEnableConflict(ctx.scope, input.connectorId),
    ),

  resolveMcpEnableConflict: identityProcedure
    .input(
      z.object({
        conflictPluginFolder: z.string(),
        conflictConnectorId: z.string(),
        resolution: z.enum(['mcp', 'plugin']),
      }),
    )
    .mutation(({ ctx, input }) =>
      getService().conflicts.resolveMcpEnableConflict(ctx.scope, input),
    ),

  /** Returns the groups of connectors to the desktop's own applications, as embedded pages get them. */
  listBuiltinConnectors: identityProcedure.query(async () =>
    mapBuiltinConnectorStatesToBridgeItems(await getRecommended().listNativeConnectorGroups()),
  ),

  listBuiltinMcpServers: identityProcedure.query(({ ctx }) =>
    getService().builtinServers.listBuiltinServers(ctx.scope),
  ),

  /** Null removes a parameter's value; parameters that are left out keep theirs. */
  updateBuiltinMcpServer: identityProcedure
    .input(
      z.object({
        id: z.string().min(1),
        enabled: z.boolean().optional(),
        parameters: z.record(z.string(), z.string().nullable()).optional(),
        timeout: z.number().positive().optional(),
        credentialMode: z.enum(['clear', 'keep', 'replace']).optional(),
      }),
    )
    .mutation(({ ctx, input: { id, ...edit } }) =>
      getService().builtinServers.updateIdentityBuiltin(ctx.scope, id, edit),
    ),

  /** Without a connection to the messaging product, nobody is its user. */
  getTambloPellumEligibility: identityProcedure.query(
    async ({ ctx }) =>
      (await getService().extensions.current.pellumImport?.getEligibility(ctx.scope)) ?? {
        isExistingPellumUser: false,
      },
  ),

  startTambloPellumImport: identityProcedure
    .input(z.object({ handle: z.string().min(1).max(1000) }))
    .mutation(({ ctx, input }) =>
      getService().extensions.require('pellumImport').startImport(ctx.scope, input.handle),
    ),

  /** Writes what is known about the connector, without its secrets, into a file for the user. */
  getMcpServerLogPath: onConnector.query(async ({ ctx, input }) => {
    const directory = getLogger().getSessionDirectory();
    return getService().getMcpServerLogPath(ctx.scope, input.serverName, directory);
  }),
});

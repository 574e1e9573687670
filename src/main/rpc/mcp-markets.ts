import { TRPCError } from '@trpc/server';
import * as z from 'zod';
import { ApiHttpError } from '#main/auth/api/api-http-error.ts';
import { getConnectorMarkets } from '#main/lib/mcp/markets/markets.ts';
import { getRecommended } from '#main/lib/mcp/markets/recommended/recommended.ts';
import { marketQuerySchema } from '#shared/mcp/market.ts';
import type { StoredServerConfig } from '#shared/mcp/server-config.ts';
import { permissionKindSchema } from '#shared/mcp/recommended.ts';
import { hubResourceIdSchema } from '#shared/skill-hub/connector-records.ts';
import { identityProcedure } from './trpc.ts';

const serverName = z.string().trim().min(1).max(100);
const industryCode = z.string().trim().min(1).max(100).optional();
const parameterValue = z.string().max(10_000);
const listInput = z.object({ query: marketQuerySchema.optional(), industryCode }).default({});

/** With a resource id, it is exactly that connector of the industry's market. */
const marketOffer = z.object({
  serverId: serverName,
  marketSource: z.enum(['market', 'enterprise']).optional(),
  marketResourceId: hubResourceIdSchema.optional(),
  industryCode,
});

const errorsByStatus = new Map<number, TRPCError['code']>([
  [401, 'UNAUTHORIZED'],
  [403, 'FORBIDDEN'],
  [404, 'NOT_FOUND'],
]);

/** The connector markets and the connectors that the application recommends. They are part of the router `mcp`. */
export const mcpMarketProcedures = {
  listPublicConnectorCatalog: identityProcedure
    .input(listInput)
    .query(({ input }) =>
      getConnectorMarkets().lists.listPublicConnectorCatalog(input.query, input.industryCode),
    ),

  listConnectorCategories: identityProcedure.query(() =>
    getConnectorMarkets().refresh.listConnectorCategories(),
  ),

  getPublicConnectorDetail: identityProcedure
    .input(z.object({ resourceId: hubResourceIdSchema, industryCode }))
    .query(async ({ input }) => {
      const { hub, access, captureContext } = getConnectorMarkets();
      try {
        const context = captureContext(input.industryCode);
        const detail = await hub.readPublicConnectorDetail(input.resourceId, context);
        access.assert('market', 'discover', detail.serverKey);
        return { ...detail, installed: access.isInstalled(detail.serverKey, 'market') };
      } catch (error) {
        const code = error instanceof ApiHttpError && errorsByStatus.get(error.status);
        throw code ? new TRPCError({ code, cause: error }) : error;
      }
    }),

  listEnterpriseConnectorMarket: identityProcedure
    .input(z.object({ query: marketQuerySchema.optional() }).default({}))
    .query(({ input }) => getConnectorMarkets().lists.listEnterpriseConnectorMarket(input.query)),

  getEnterpriseConnectorDetail: identityProcedure
    .input(z.object({ id: z.string().min(1).max(200) }))
    .query(({ input }) => getConnectorMarkets().lists.getEnterpriseConnectorDetail(input.id)),

  refreshConnectorMarketCatalog: identityProcedure
    .input(z.object({ publicBrowse: z.boolean().optional() }).default({}))
    .mutation(({ input }) => getConnectorMarkets().refresh.refreshConnectorMarketCatalog(input)),

  /** With the digest of what the user was told, nothing else is installed. */
  installMarketMcpServer: identityProcedure
    .input(
      marketOffer.extend({
        parameters: z.record(z.string(), parameterValue).optional(),
        shownDigest: z.string().max(100).optional(),
      }),
    )
    .mutation(({ input: { parameters, shownDigest, ...offer } }) =>
      getConnectorMarkets().installs.installOffer(offer, { parameters, shownDigest }),
    ),

  /** Says what the connector runs, and which program it needs that this computer lacks, if any. */
  describeMarketProgram: identityProcedure.input(marketOffer).query(async ({ input }) => {
    const { installs, programs } = getConnectorMarkets();
    const { definition, digest } = await installs.readOffer(input);
    const { command, args, env, url, headers, oauthBaseUrl, cli }: StoredServerConfig =
      definition.defaultConfig;
    return {
      config: { command, args, env, url, headers, oauthBaseUrl, cli },
      digest,
      missing: await programs.findMissing(definition.defaultConfig),
    };
  }),

  installUv: identityProcedure.mutation(() => getConnectorMarkets().programs.installUv()),

  getMarketServerParameters: identityProcedure
    .input(z.object({ serverName }))
    .query(({ input }) =>
      getConnectorMarkets().installs.getMarketServerParameters(input.serverName),
    ),

  /** Null keeps a stored value, which pages never see. */
  setMarketServerParameters: identityProcedure
    .input(z.object({ serverName, parameters: z.record(z.string(), parameterValue.nullable()) }))
    .mutation(({ input }) =>
      getConnectorMarkets().installs.setMarketServerParameters(input.serverName, input.parameters),
    ),

  /** Returns the chosen file, or null if the user cancels. */
  selectCliConnectorPackage: identityProcedure.mutation(
    async ({ ctx }) => (await getConnectorMarkets().localImport.selectPackage(ctx.scope)) ?? null,
  ),

  importCliConnectorPackage: identityProcedure
    .input(z.object({ filePath: z.string().min(1) }))
    .mutation(({ ctx, input }) =>
      getConnectorMarkets().localImport.importPackage(input.filePath, ctx.scope),
    ),

  getRecommendedBrowser: identityProcedure.query(
    async () => (await getRecommended().browsers.detectRecommendedBrowser()) ?? null,
  ),

  getAppleConnectorIcon: identityProcedure
    .input(z.object({ connectorId: z.string().max(100) }))
    .query(
      async ({ input }) =>
        (await getRecommended().icons.readAppleConnectorAppIcon(input.connectorId)) ?? null,
    ),

  getMicrosoftConnectorIcons: identityProcedure.query(() =>
    getRecommended().icons.getMicrosoftConnectorWindowsAppIcons(),
  ),

  listNativeConnectorGroups: identityProcedure.query(() =>
    getRecommended().listNativeConnectorGroups(),
  ),

  uninstallRecommendedConnector: identityProcedure
    .input(z.object({ id: z.string().min(1).max(100) }))
    .mutation(({ input }) => getRecommended().connectors.uninstallRecommendedConnector(input.id)),

  checkConnectorPermission: identityProcedure
    .input(z.object({ kind: permissionKindSchema }))
    .query(({ input }) => getRecommended().checkPermission(input.kind)),
};

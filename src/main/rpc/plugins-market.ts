import * as z from 'zod';
import { getPluginMarket } from '#main/lib/extensions/plugin-market/plugin-market.ts';
import { listMarketKitConnectors } from '#main/lib/mcp/plugin-connectors/market-kit-connectors.ts';
import {
  featuredMarketIdsSchema,
  marketPluginSelectionSchema,
} from '#shared/extension-market/plugin-records.ts';
import { marketListSchema, uploadKindSchema } from '#shared/extension-market/skill-records.ts';
import { pluginFolderSchema } from '#shared/plugins/plugin-records.ts';
import { identityProcedure } from './trpc.ts';

const id = z.string().min(1).max(256);
const industryCode = z.string().max(128).optional();
const marketPluginSchema = z.object({
  pluginId: id,
  industryCode,
  featuredMarketIds: featuredMarketIdsSchema.optional(),
});

/** The part of the router `plugins` that needs the public market. */
export const pluginMarketProcedures = {
  listMarketPaginated: identityProcedure
    .input(marketListSchema.optional())
    .query(({ input }) => getPluginMarket().cards.listPaginated(input ?? {})),

  getMarketPluginCard: identityProcedure
    .input(z.object({ pluginId: id, industryCode }))
    .query(({ input }) => getPluginMarket().cards.get(input.pluginId, input.industryCode)),

  listMarketCategories: identityProcedure
    .input(z.object({ industryCode }).optional())
    .query(({ input }) => getPluginMarket().cards.listMarketCategories(input?.industryCode)),

  getRemoteMarketPreview: identityProcedure
    .input(marketPluginSchema)
    .query(({ input }) => getPluginMarket().previews.getRemoteMarketPreview(input)),

  listKitConnectors: identityProcedure
    .input(marketPluginSchema)
    .query(({ input }) => listMarketKitConnectors(input)),

  installSelectedMarket: identityProcedure
    .input(marketPluginSelectionSchema)
    .mutation(({ input }) => getPluginMarket().installs.installSelectedMarket(input)),

  installMarket: identityProcedure
    .input(pluginFolderSchema)
    .mutation(({ input }) => getPluginMarket().installs.installMarket(input)),

  selectPackage: identityProcedure
    .input(uploadKindSchema)
    .mutation(({ input }) => getPluginMarket().selections.selectPackage(input.kind)),

  selectPackageFromUrl: identityProcedure
    .input(z.object({ url: z.url().max(4096) }))
    .mutation(({ input }) => getPluginMarket().selections.selectPackageFromUrl(input.url)),

  installSelectedPackage: identityProcedure
    .input(z.object({ selectionId: z.uuid(), replace: z.boolean().optional() }))
    .mutation(({ input: { selectionId, replace } }) =>
      getPluginMarket().selections.installSelectedPackage(selectionId, { replace }),
    ),

  discardSelectedPackage: identityProcedure
    .input(z.object({ selectionId: z.uuid() }))
    .mutation(({ input }) => getPluginMarket().selections.discard(input.selectionId)),

  sharePlugin: identityProcedure
    .input(pluginFolderSchema)
    .mutation(({ input }) => getPluginMarket().shares.sharePlugin(input.folderName)),

  selectSharedPlugin: identityProcedure
    .input(z.object({ shareId: id }))
    .mutation(({ input }) => getPluginMarket().shares.selectSharedPlugin(input.shareId)),
};

import * as z from 'zod';
import { t } from '#main/lib/desktop/language.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { describeInstalledPrograms } from '#main/lib/extensions/plugin-market/plugin-programs.ts';
import { getPluginDocuments } from '#main/lib/extensions/plugins/installed-documents.ts';
import { getPluginService } from '#main/lib/extensions/plugins/plugin-service.ts';
import { inspectConnectorReadiness } from '#main/lib/mcp/plugin-connectors/connector-readiness.ts';
import { getPluginConnectors } from '#main/lib/mcp/plugin-connectors/plugin-connectors.ts';
import {
  pluginFolderSchema,
  pluginSourceSchema,
  pluginToggleSchema,
} from '#shared/plugins/plugin-records.ts';
import { pluginMarketProcedures } from './plugins-market.ts';
import { identityProcedure, router } from './trpc.ts';

const connectorSchema = pluginFolderSchema.extend({ connectorId: z.string().min(1) });

export const pluginProcedures = router({
  ...pluginMarketProcedures,

  listInstalledUnified: identityProcedure.query(() => getPluginService().listInstalledUnified()),

  listPluginSkills: identityProcedure.query(() =>
    getPluginService().collectInstalledPluginSkills(),
  ),

  listPluginCommands: identityProcedure.query(() =>
    getPluginService().collectInstalledPluginCommands(),
  ),

  getPluginSkillDetail: identityProcedure
    .input(z.object({ pluginFolderName: z.string(), skillFolderName: z.string() }))
    .query(({ input }) =>
      getPluginDocuments().getPluginSkillDetail(input.pluginFolderName, input.skillFolderName),
    ),

  getPluginDocuments: identityProcedure
    .input(pluginFolderSchema)
    .query(async ({ input: { folderName } }) => ({
      ...(await getPluginDocuments().describe(folderName)),
      programs: await describeInstalledPrograms(folderName, t),
    })),

  readPluginFile: identityProcedure
    .input(pluginFolderSchema.extend({ path: z.string() }))
    .query(({ input }) => getPluginDocuments().readText(input.folderName, input.path)),

  resolveDocumentLink: identityProcedure
    .input(pluginFolderSchema.extend({ documentPath: z.string(), link: z.string() }))
    .query(({ input }) => getPluginDocuments().resolveLink(input.folderName, input)),

  /** Shows a linked file in the file manager. It is not opened, because that would run a program. */
  showDocumentLink: identityProcedure
    .input(pluginFolderSchema.extend({ documentPath: z.string(), link: z.string() }))
    .mutation(async ({ input }) => {
      const { path } = await getPluginDocuments().resolveLink(input.folderName, input);
      await getShell().app.showInFolder(path);
    }),

  toggle: identityProcedure
    .input(pluginToggleSchema)
    .mutation(({ input }) => getPluginService().toggle(input)),

  forkPlugin: identityProcedure.input(pluginFolderSchema).mutation(async ({ input }) => ({
    folderName: await getPluginService().forkPlugin(input),
  })),

  setCustomizedSetupState: identityProcedure
    .input(pluginFolderSchema.extend({ state: z.json() }))
    .mutation(({ input }) =>
      getPluginService().setCustomizedSetupState(input.folderName, input.state),
    ),

  importZip: identityProcedure
    .input(z.object({ zipBase64: z.base64(), replace: z.boolean().default(false) }))
    .mutation(async ({ input }) => {
      const zip = Buffer.from(input.zipBase64, 'base64');
      const folderName = await getPluginService().importZip({ zip, replace: input.replace });
      return { folderName };
    }),

  uninstall: identityProcedure
    .input(pluginFolderSchema.extend({ source: pluginSourceSchema.optional() }))
    .mutation(({ input }) => getPluginService().uninstall(input)),

  revealFolder: identityProcedure
    .input(pluginFolderSchema)
    .mutation(({ input }) => getPluginService().revealInstalledPluginFolder(input)),

  inspectConnectorReadiness: identityProcedure
    .input(connectorSchema)
    .query(({ ctx, input }) => inspectConnectorReadiness(ctx.scope, input)),

  setConnectorEnabled: identityProcedure
    .input(connectorSchema.extend({ enabled: z.boolean() }))
    .mutation(({ ctx, input }) => getPluginConnectors().setConnectorEnabled(ctx.scope, input)),

  setConnectorParameters: identityProcedure
    .input(connectorSchema.extend({ values: z.record(z.string(), z.string()) }))
    .mutation(({ ctx, input }) => getPluginConnectors().setConnectorParameters(ctx.scope, input)),

  retryConnector: identityProcedure
    .input(connectorSchema)
    .mutation(({ ctx, input }) => getPluginConnectors().retryConnector(ctx.scope, input)),
});

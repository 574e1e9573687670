import * as z from 'zod';
import { getEnterpriseServices } from '#main/lib/extensions/enterprise/enterprise.ts';
import { createMarketTicket } from '#main/lib/extensions/enterprise/configuration/market-tickets.ts';
import { resolvePrivateMarketIframes } from '#main/lib/extensions/enterprise/configuration/market-frames.ts';
import {
  readMarketPlugin,
  readMarketPluginFile,
  readMarketPluginSkill,
} from '#main/lib/extensions/enterprise/install/plugin-preview.ts';
import { shareGrants } from '#main/lib/extensions/skill-market/sharing/active-grants.ts';
import {
  requirePluginDraft,
  selectPluginDraft,
} from '#main/lib/extensions/enterprise/submissions/plugin-drafts.ts';
import { getEnterpriseSubmissions } from '#main/lib/extensions/enterprise/submissions/submissions.ts';
import { installEnterpriseConnector } from '#main/lib/mcp/enterprise-connectors/install-connector.ts';
import { readConnectorForSubmission } from '#main/lib/mcp/enterprise-connectors/submitted-connector.ts';
import {
  connectorSubmissionSchema,
  enterpriseContentTypeSchema,
  enterpriseItemSchema,
  enterpriseMarketQuerySchema,
  marketFrameKeys,
  type MarketCapabilities,
  submissionDraftSchema,
  submissionQuerySchema,
} from '#shared/skills/enterprise-market.ts';
import { validateFolderName } from '#shared/skills/skill-records.ts';
import { identityProcedure, router } from './trpc.ts';

const id = z.string().min(1).max(256);
const submissionId = z.object({ submissionId: id });

const listings = {
  /** Returns what members may do with each kind of resource, and how its screen offers the market. */
  capabilitySettings: identityProcedure.query(async (): Promise<MarketCapabilities> => {
    const { marketplace, configuration } = getEnterpriseServices();
    const [settings, modes] = await Promise.all([
      marketplace.fetchCapabilitySettings(),
      configuration.fetchEnterpriseEntryModes(),
    ]);
    return {
      skill: { ...settings.skill, ...modes.skill },
      plugin: { ...settings.plugin, ...modes.expertKit },
      connector: { ...settings.connector, ...modes.connector },
    };
  }),

  enterpriseBootstrap: identityProcedure
    .input(enterpriseContentTypeSchema)
    .query(({ input }) => getEnterpriseServices().marketplace.getBootstrap(input.contentType)),

  listEnterpriseMarkets: identityProcedure
    .input(enterpriseMarketQuerySchema)
    .query(({ input }) => getEnterpriseServices().marketplace.listMarkets(input)),

  listEnterpriseCategories: identityProcedure
    .input(enterpriseContentTypeSchema)
    .query(({ input }) => getEnterpriseServices().marketplace.listCategories(input.contentType)),

  /** Returns the web pages of the organisation's own markets. */
  marketFrames: identityProcedure.query(async () => {
    const config = await getEnterpriseServices().configuration.resolveMarketplaceConfig();
    return config ? resolvePrivateMarketIframes(config) : {};
  }),

  createMarketTicket: identityProcedure
    .input(z.object({ frame: z.enum(marketFrameKeys) }))
    .mutation(() => createMarketTicket()),

  requestEnterpriseMarketRelogin: identityProcedure.mutation(async () => ({
    outcome: await getEnterpriseServices().marketAuth.requestEnterpriseMarketRelogin(),
  })),
};

const details = {
  getEnterpriseSkillDetail: identityProcedure
    .input(enterpriseItemSchema)
    .query(({ input }) => getEnterpriseServices().installs.getEnterpriseSkillDetail(input)),

  getEnterprisePluginDetail: identityProcedure
    .input(enterpriseItemSchema)
    .query(({ input }) => readMarketPlugin(input.item)),

  getEnterprisePluginFileContent: identityProcedure
    .input(enterpriseItemSchema.extend({ path: z.string().min(1).max(1024) }))
    .query(({ input }) => readMarketPluginFile(input.item, input.path)),

  getEnterprisePluginSkillDetail: identityProcedure
    .input(enterpriseItemSchema.extend({ skillFolderName: id }))
    .query(({ input }) => readMarketPluginSkill(input.item, input.skillFolderName)),
};

const installations = {
  installEnterpriseSkill: identityProcedure
    .input(enterpriseItemSchema)
    .mutation(
      async ({ input }) =>
        (await getEnterpriseServices().installs.installSkillFromItem(input.item)).result,
    ),

  installEnterprisePlugin: identityProcedure
    .input(
      enterpriseItemSchema.extend({
        operationKind: z.enum(['install', 'update']).optional(),
        operationId: id.optional(),
        diagnosticEntry: id.optional(),
      }),
    )
    .mutation(({ input }) => getEnterpriseServices().installs.installEnterprisePlugin(input)),

  installEnterpriseConnector: identityProcedure
    .input(
      enterpriseItemSchema.extend({
        parameters: z.record(z.string(), z.string().max(10_000)).optional(),
      }),
    )
    .mutation(({ ctx, input }) => installEnterpriseConnector(ctx.scope, input)),

  /** Installs the skill of a share link that the application has opened in this window. */
  installEnterpriseSkillShare: identityProcedure
    .input(
      z.object({
        shareId: id,
        installToken: id,
        zipBase64: z.string(),
        conflictResolution: z.enum(['overwrite', 'rename']).optional(),
        targetFolderName: z.string().refine(validateFolderName).optional(),
      }),
    )
    .mutation(({ ctx, input }) => {
      const webContentsId = ctx.caller?.page.id ?? 0;
      return shareGrants.installEnterpriseSkillShare({
        ...input,
        webContentsId,
      });
    }),
};

const submissions = {
  listEnterpriseSubmissions: identityProcedure
    .input(submissionQuerySchema)
    .query(({ input }) => getEnterpriseSubmissions().submissions.list(input)),

  getEnterpriseSubmission: identityProcedure
    .input(submissionId)
    .query(({ input }) => getEnterpriseSubmissions().submissions.get(input.submissionId)),

  listEnterpriseSkillSubmissions: identityProcedure
    .input(submissionQuerySchema.omit({ type: true }))
    .query(({ input }) => getEnterpriseSubmissions().submissions.list({ ...input, type: 'skill' })),

  getEnterpriseSkillSubmission: identityProcedure
    .input(submissionId)
    .query(({ input }) => getEnterpriseSubmissions().submissions.get(input.submissionId)),

  submitEnterpriseSkill: identityProcedure
    .input(submissionDraftSchema)
    .mutation(({ input }) => getEnterpriseSubmissions().skills.submit(input)),

  /** Lets the user choose a zipped plugin. Its draft id can then be submitted. */
  selectEnterprisePluginDraft: identityProcedure.mutation(({ ctx }) =>
    selectPluginDraft(ctx.scope),
  ),

  submitEnterprisePlugin: identityProcedure
    .input(submissionDraftSchema.extend({ draftId: id.optional() }))
    .mutation(({ ctx, input: { draftId, ...draft } }) => {
      const file = draftId === undefined ? undefined : requirePluginDraft(ctx.scope, draftId);
      return getEnterpriseSubmissions().plugins.submit(draft, file);
    }),

  submitEnterpriseConnector: identityProcedure
    .input(connectorSubmissionSchema)
    .mutation(({ ctx, input }) =>
      getEnterpriseSubmissions().connectors.submit(readConnectorForSubmission(ctx.scope, input)),
    ),
};

/** What the user's organisation offers in its own market. */
export default router({ ...listings, ...details, ...installations, ...submissions });

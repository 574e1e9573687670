import * as z from 'zod';
import { getSkillMarket } from '#main/lib/extensions/skill-market/skill-market.ts';
import { getSkillService } from '#main/lib/extensions/skill-management/skill-service.ts';
import {
  marketListSchema,
  skillSubmissionSchema,
  uploadDecisionSchema,
  uploadKindSchema,
} from '#shared/extension-market/skill-records.ts';
import { identityProcedure } from './trpc.ts';

const id = z.string().min(1).max(256);
const industryCode = z.string().max(128).optional();

/** The part of the router `skills` that needs the public market. */
export const skillMarketProcedures = {
  listMarket: identityProcedure
    .input(marketListSchema.optional())
    .query(({ input }) => getSkillMarket().cards.list(input ?? {})),

  getMarketSkillCard: identityProcedure
    .input(z.object({ skillId: id, industryCode }))
    .query(({ input }) => getSkillMarket().cards.get(input.skillId, input.industryCode)),

  getMarketCategoryDictionary: identityProcedure
    .input(z.object({ industryCode }).optional())
    .query(({ input }) => getSkillMarket().cards.getCategoryDictionary(input?.industryCode)),

  previewMarketSkill: identityProcedure
    .input(z.object({ name: id, version: z.string().max(128).optional(), industryCode }))
    .mutation(({ ctx, input }) =>
      getSkillMarket().previews.createMarketInstallPreview({
        ...input,
        webContentsId: ctx.caller?.window.id,
      }),
    ),

  /** Installs what a preview has shown. Fails if the market offers something else by now. */
  installPreviewedSkill: identityProcedure
    .input(
      z.object({
        previewToken: z.string().max(64),
        name: id,
        version: z.string().max(128).optional(),
      }),
    )
    .mutation(({ ctx, input }) =>
      announceChange(
        getSkillMarket().installs.installPreviewed({
          ...input,
          webContentsId: ctx.caller?.window.id,
        }),
      ),
    ),

  previewSharedSkill: identityProcedure
    .input(z.object({ shareId: id }))
    .mutation(({ ctx, input }) =>
      getSkillMarket().previews.createSharedInstallPreview({
        ...input,
        webContentsId: ctx.caller?.window.id,
      }),
    ),

  getSharedSkillDetail: identityProcedure
    .input(z.object({ shareId: id }))
    .query(({ input }) => getSkillMarket().sharing.getSharedSkillDetail(input.shareId)),

  uploadSkill: identityProcedure
    .input(uploadKindSchema)
    .mutation(({ input }) => announceChange(getSkillMarket().uploads.upload(input.kind))),

  completeUpload: identityProcedure
    .input(uploadDecisionSchema)
    .mutation(({ input }) => announceChange(getSkillMarket().uploads.complete(input))),

  discardUpload: identityProcedure
    .input(z.object({ tempDir: z.uuid() }))
    .mutation(({ input }) => getSkillMarket().uploads.discard(input.tempDir)),

  submitSkill: identityProcedure
    .input(skillSubmissionSchema)
    .mutation(({ input }) => getSkillMarket().submissions.submit(input)),

  listMySubmissions: identityProcedure
    .input(
      z
        .object({
          pageSize: z.int().min(1).max(100).optional(),
          search: z.string().max(200).optional(),
        })
        .optional(),
    )
    .query(({ input }) => getSkillMarket().submissions.listMine(input)),

  resubmitSkill: identityProcedure
    .input(z.object({ submissionId: id, input: skillSubmissionSchema }))
    .mutation(({ input }) => getSkillMarket().submissions.resubmit(input)),
};

/** Tells agents of the changed skills. */
async function announceChange<Result>(work: Promise<Result>): Promise<Result> {
  const result = await work;
  getSkillService().announceChange();
  return result;
}

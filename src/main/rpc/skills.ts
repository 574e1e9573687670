import * as z from 'zod';
import { getLanguage } from '#main/lib/desktop/language.ts';
import { getSkillService } from '#main/lib/extensions/skill-management/skill-service.ts';
import { localIdentityScopeSchema } from '#shared/identity.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import {
  packageUrlSchema,
  sharedZipSchema,
  skillConflictSchema,
} from '#shared/skills/market-records.ts';
import { skillDisabledSchema, skillFolderSchema } from '#shared/skills/skill-records.ts';
import { skillMarketProcedures } from './skills-market.ts';
import { identityProcedure, router } from './trpc.ts';

const id = z.string().min(1).max(256);
const industryCode = z.string().max(128).optional();
const entrySource = z.string().max(64).optional();

const installedProcedures = {
  list: identityProcedure.query(() => getSkillService().listVisible()),

  listOrdinary: identityProcedure.query(() => getSkillService().listOrdinary()),

  listEnabled: identityProcedure.query(() => getSkillService().listEnabled()),

  listBuiltin: identityProcedure.query(() => getSkillService().listBuiltin()),

  getSkillDetail: identityProcedure
    .input(skillFolderSchema.extend({ source: z.enum(['builtin', 'user']).optional() }))
    .query(({ input }) =>
      getSkillService().getSkillDetail(input.folderName, getLanguage(), input.source),
    ),

  getSkillExamples: identityProcedure
    .input(skillFolderSchema.extend({ language: z.string().max(35).optional() }))
    .query(({ input: { folderName, ...options } }) =>
      getSkillService().loadSkillExamples(folderName, options),
    ),

  /** Without `expectedScope`, the directory is that of the identity that the page shows. */
  getCreationDirectory: identityProcedure
    .input(z.object({ expectedScope: z.optional(localIdentityScopeSchema) }).optional())
    .query(({ input }) => getSkillService().getCreationDirectory(input?.expectedScope)),

  enableBuiltin: identityProcedure.input(skillFolderSchema).mutation(async ({ input }) => {
    await getSkillService().enableBuiltin(input.folderName);
    return { success: true };
  }),

  disableBuiltin: identityProcedure.input(skillFolderSchema).mutation(async ({ input }) => ({
    success: true,
    changed: await getSkillService().disableBuiltin(input.folderName),
  })),

  updateBuiltin: identityProcedure.input(skillFolderSchema).mutation(async ({ input }) => {
    await getSkillService().updateBuiltin(input.folderName);
    return { success: true };
  }),

  setSkillDisabled: identityProcedure.input(skillDisabledSchema).mutation(async ({ input }) => ({
    changed: await getSkillService().setSkillDisabled(
      input.folderName,
      input.disabled,
      input.source,
    ),
  })),

  deleteUserSkill: identityProcedure.input(skillFolderSchema).mutation(async ({ input }) => {
    await getSkillService().deleteUserSkill(input.folderName);
    return { success: true };
  }),
};

const marketProcedures = {
  getMarketSkillDetail: identityProcedure
    .input(z.object({ skillId: id, industryCode }))
    .query(({ input }) =>
      getSkillService().market.getMarketSkillDetail(input.skillId, input.industryCode),
    ),

  checkVersions: identityProcedure.query(() =>
    getSkillService().extensions.require('market').checkVersions(),
  ),

  getAnnouncements: identityProcedure
    .input(z.object({ lang: z.enum(['zh', 'en']) }))
    .query(async ({ input }) => ({
      items:
        (AppProfile.content.isSkillAnnouncementEnabled() &&
          (await getSkillService().extensions.find('listAnnouncements')?.(input.lang))) ||
        [],
    })),

  getSkillIcon: identityProcedure
    .input(z.object({ skillId: id, iconUrl: z.url().max(4096).optional(), industryCode }))
    .query(({ input }) => getSkillService().market.getSkillIconCached(input)),

  installMarket: identityProcedure
    .input(skillFolderSchema.extend({ entrySource }))
    .mutation(({ input }) =>
      change(() =>
        getSkillService()
          .extensions.require('installer')
          .install(input.folderName, input.entrySource),
      ),
    ),

  updateMarket: identityProcedure
    .input(skillFolderSchema.extend({ replacesEdits: z.boolean().optional() }))
    .mutation(({ input: { folderName, ...options } }) =>
      change(() => getSkillService().extensions.require('installer').update(folderName, options)),
    ),

  installFromUrl: identityProcedure
    .input(packageUrlSchema)
    .mutation(({ input }) =>
      change(() => getSkillService().extensions.require('installer').installFromUrl(input)),
    ),
};

const sharingProcedures = {
  checkSkillConflict: identityProcedure
    .input(skillConflictSchema)
    .query(({ ctx, input }) =>
      getSkillService().market.checkSkillConflict(input, ctx.caller?.window.id),
    ),

  getSkillPackage: identityProcedure
    .input(skillFolderSchema)
    .query(({ input }) =>
      getSkillService().extensions.require('sharing').getSkillPackage(input.folderName),
    ),

  shareSkill: identityProcedure
    .input(skillFolderSchema)
    .mutation(({ input }) =>
      getSkillService().extensions.require('sharing').shareSkill(input.folderName),
    ),

  installSharedSkill: identityProcedure
    .input(
      z.object({
        shareId: id,
        conflictResolution: z.string().max(64).optional(),
        previewToken: z.string().max(256).optional(),
      }),
    )
    .mutation(({ ctx, input: { shareId, ...options } }) =>
      change(() =>
        getSkillService().market.installSharedSkill(shareId, {
          ...options,
          windowId: ctx.caller?.window.id,
        }),
      ),
    ),

  installFromZipBase64: identityProcedure
    .input(sharedZipSchema)
    .mutation(({ input }) =>
      change(() => getSkillService().extensions.require('sharing').installFromZipBase64(input)),
    ),

  selectSkillFile: identityProcedure
    .input(z.object({ kind: z.enum(['zip', 'skill-md', 'both']).optional() }).optional())
    .mutation(({ input }) => getSkillService().selectSkillZip(input?.kind)),
};

const developerProcedures = {
  xepoSkillInstall: identityProcedure
    .input(
      z.object({
        skillName: id,
        version: z.string().max(128).optional(),
        displayName: z.string().max(256).optional(),
        entrySource,
      }),
    )
    .mutation(({ input }) =>
      change(() => getSkillService().extensions.require('developerCli').installSkill(input)),
    ),

  xepoSkillUninstall: identityProcedure
    .input(z.object({ skillName: id }))
    .mutation(({ input }) =>
      change(() =>
        getSkillService().extensions.require('developerCli').uninstallSkill(input.skillName),
      ),
    ),
};

export const skillProcedures = router({
  ...installedProcedures,
  ...marketProcedures,
  ...sharingProcedures,
  ...developerProcedures,
  ...skillMarketProcedures,
});

/** Tells agents of the changed skills, also when only a part of the work has succeeded. */
async function change<Result>(work: () => Promise<Result>): Promise<Result> {
  try {
    return await work();
  } finally {
    getSkillService().announceChange();
  }
}

import { getLanguage } from '#main/lib/desktop/language.ts';
import { getSkillService } from '#main/lib/extensions/skills/skill-service.ts';
import { skillDisabledSchema, skillFolderSchema } from '#shared/skills/skill-records.ts';
import { identityProcedure, router } from './trpc.ts';

export const skillProcedures = router({
  list: identityProcedure.query(() => getSkillService().listVisible()),

  listBuiltin: identityProcedure.query(() => getSkillService().listBuiltin()),

  getSkillDetail: identityProcedure
    .input(skillFolderSchema)
    .query(({ input }) => getSkillService().getSkillDetail(input.folderName, getLanguage())),

  getCreationDirectory: identityProcedure.query(() => ({
    directory: getSkillService().getUserSkillsDir(),
  })),

  enableBuiltin: identityProcedure
    .input(skillFolderSchema)
    .mutation(({ input }) => getSkillService().enableBuiltin(input.folderName)),

  disableBuiltin: identityProcedure.input(skillFolderSchema).mutation(async ({ input }) => ({
    changed: await getSkillService().disableBuiltin(input.folderName),
  })),

  setSkillDisabled: identityProcedure.input(skillDisabledSchema).mutation(async ({ input }) => ({
    changed: await getSkillService().setSkillDisabled(input.folderName, input.disabled),
  })),

  deleteUserSkill: identityProcedure
    .input(skillFolderSchema)
    .mutation(({ input }) => getSkillService().deleteUserSkill(input.folderName)),
});

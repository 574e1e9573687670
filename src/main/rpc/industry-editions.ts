import * as z from 'zod';
import { listHomePrompts } from '#main/lib/remote-config/app-modes/home-prompts.ts';
import { getAppModes } from '#main/lib/remote-config/app-modes/start.ts';
import { editionChoiceSchema } from '#shared/industry-editions/records.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { identityProcedure, router } from './trpc.ts';

export const industryEditionProcedures = router({
  select: identityProcedure
    .input(editionChoiceSchema)
    .mutation(({ input }) => getAppModes().select(input)),
  getHomeTexts: identityProcedure.query(() => getAppModes().getHomeTexts()),
  listHomePrompts: identityProcedure
    .input(z.object({ language: z.string() }))
    .query(({ input }) => listHomePrompts(input.language)),
  /** Returns how the active mode and the account's profile arrange the sidebar's links. */
  getSidebarLayout: identityProcedure.query(() => ({
    order: AppProfile.sidebar.order(),
    hiddenIds: Object.keys(AppProfile.effective?.sidebar?.visibility ?? {}).filter(
      (id) => !AppProfile.sidebar.isTabVisible(id),
    ),
  })),
});

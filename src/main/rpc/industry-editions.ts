import * as z from 'zod';
import { getLanguage } from '#main/lib/desktop/language.ts';
import { listHomePrompts } from '#main/lib/remote-config/app-modes/home-prompts.ts';
import { listMenuLinks } from '#main/lib/remote-config/app-modes/menu-links.ts';
import { getAppModes } from '#main/lib/remote-config/app-modes/start.ts';
import { readWindowLayout } from '#main/lib/remote-config/app-modes/window-layout.ts';
import { editionChoiceSchema } from '#shared/industry-editions/records.ts';
import { identityProcedure, router } from './trpc.ts';

export const industryEditionProcedures = router({
  select: identityProcedure
    .input(editionChoiceSchema)
    .mutation(({ input }) => getAppModes().select(input)),
  getHomeTexts: identityProcedure.query(() => getAppModes().getHomeTexts()),
  listHomePrompts: identityProcedure
    .input(z.object({ language: z.string() }))
    .query(({ input }) => listHomePrompts(input.language)),
  listMenuLinks: identityProcedure.query(() => listMenuLinks()),
  getWindowLayout: identityProcedure.query(() => readWindowLayout(getLanguage())),
});

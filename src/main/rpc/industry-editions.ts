import * as z from 'zod';
import { getLanguage } from '#main/lib/desktop/language.ts';
import { listHomePrompts } from '#main/lib/remote-config/app-modes/home-prompts.ts';
import { prepareIndustryCaseMaterials } from '#main/lib/remote-config/app-modes/industry-home.ts';
import { listMenuLinks } from '#main/lib/remote-config/app-modes/menu-links.ts';
import { getNetworkRuntime } from '#main/lib/network/network-runtime.ts';
import { getAppModes } from '#main/lib/remote-config/app-modes/start.ts';
import { readWindowLayout } from '#main/lib/remote-config/app-modes/window-layout.ts';
import { CodedError } from '#shared/errors.ts';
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
  /** Returns what the active edition suggests for a new task, or null. */
  getHome: identityProcedure.query(() => getAppModes().getHome()),
  /** Downloads the files of one of these suggestions. */
  prepareCase: identityProcedure
    .input(z.object({ id: z.string().max(256) }))
    .mutation(async ({ input, signal }) => {
      const home = await getAppModes().getHome();
      const item = home?.tags.flatMap(({ items }) => items).find(({ id }) => id === input.id);
      if (!item) throw new CodedError('INDUSTRY_ASSET_UNAVAILABLE');
      return prepareIndustryCaseMaterials(item, getNetworkRuntime().getFetch(), signal);
    }),
  listMenuLinks: identityProcedure.query(() => listMenuLinks()),
  getWindowLayout: identityProcedure.query(() => readWindowLayout(getLanguage())),
});

import * as z from 'zod';
import { getLanguage } from '#main/lib/desktop/language.ts';
import { identityProcedure, router } from '#main/rpc/trpc.ts';
import { eventStream } from '#shared/async/event-stream.ts';
import { featuredMarketIdsSchema } from '#shared/extension-market/plugin-records.ts';
import { extensionPages, toNotice } from '#shared/home/content.ts';
import { listFeaturedItems, openFeaturedPlugin } from './featured-items.ts';
import { resolveExtensionPageBanner } from './extension-page-banners.ts';
import { listSuggestionGroups } from './homepage-slots.ts';
import { listNotices } from './notices.ts';
import { getOperationalContent, homeActivitySlot } from './operational-content.ts';
import { listScheduleTemplates } from './schedule-templates.ts';

const contentProcedure = identityProcedure.use(({ next }) => {
  getOperationalContent();
  return next();
});

/** Serves what the service announces and suggests, in the user's language. Without a configuration, that is nothing. */
export const homeContentProcedures = router({
  listScheduleTemplates: contentProcedure.query(() => listScheduleTemplates(getLanguage())),
  listSuggestions: contentProcedure.query(() => listSuggestionGroups(getLanguage())),
  listFeaturedItems: contentProcedure.query(({ signal }) =>
    listFeaturedItems(getLanguage(), signal),
  ),
  /** Returns the market id of a featured expert kit that the user can install. */
  openFeaturedPlugin: contentProcedure
    .input(featuredMarketIdsSchema)
    .mutation(async ({ input }) => ({ pluginId: await openFeaturedPlugin(input) })),
  listNotices: contentProcedure
    .input(z.object({ place: z.enum(['home', 'sidebar', 'startup']) }))
    .query(({ input }) => listNotices(input.place, getLanguage())),
  getActivity: contentProcedure.query(async () => {
    const shown = await getOperationalContent().activities.show(homeActivitySlot, getLanguage());
    return shown ?? null;
  }),
  listBanners: contentProcedure
    .input(z.object({ page: z.enum(extensionPages) }))
    .query(({ input }) => {
      const { value, ruleKey } = resolveExtensionPageBanner(input.page);
      return (value?.items ?? []).map((item) =>
        toNotice(`banner:${ruleKey}:${item.id}`, item, getLanguage()),
      );
    }),
  /** Returns whether the page explains itself, because nothing is announced in that place. */
  hasStandardBanner: contentProcedure
    .input(z.object({ page: z.enum(extensionPages) }))
    .query(({ input }) => {
      const { source, fallback } = resolveExtensionPageBanner(input.page);
      return source === 'fallback' && fallback === 'standard';
    }),
  onChanged: identityProcedure.subscription(({ signal }) =>
    eventStream<void>(getOperationalContent().onChanged, signal),
  ),
});

import * as z from 'zod';
import { getPageMentions } from '#main/lib/artifact-space/links/link-services.ts';
import { identityProcedure, router } from './trpc.ts';

export const externalProcedures = router({
  observePageMentionMetadata: identityProcedure
    .input(z.object({ href: z.url(), appId: z.string() }))
    .subscription(({ input, signal }) => getPageMentions().observe(input, signal)),
});

import * as z from 'zod';
import { identityProcedure, router } from '#main/rpc/trpc.ts';
import { confirmationReferenceSchema } from '#shared/pages/access.ts';
import { certificateChoiceSchema } from '#shared/pages/records.ts';
import { getOwnerUrl, listPublishedPages } from './published-pages.ts';
import { getPages } from './start.ts';

const pageSchema = z.object({ domain: z.hostname() });
const hostnameSchema = z.object({ hostname: z.hostname() });

export const pagesProcedures = router({
  list: identityProcedure.query(() => listPublishedPages(getPages())),
  getService: identityProcedure.query(async () => {
    const { account, policy } = getPages();
    const [hosting, { page }] = await Promise.all([account.getHosting(), account.userInfo(true)]);
    return { ...hosting, ...policy.getCurrentState(), entitlements: page };
  }),
  getOwnerUrl: identityProcedure
    .input(pageSchema)
    .query(({ input }) => getOwnerUrl(getPages(), input.domain)),
  delete: identityProcedure
    .input(pageSchema)
    .mutation(({ input }) => getPages().directory.delete(input.domain)),

  getAutoPublish: identityProcedure.query(() => getPages().autoPublish.readEnabled()),
  setAutoPublish: identityProcedure
    .input(z.boolean())
    .mutation(({ input }) => getPages().autoPublish.setEnabled(input)),

  getConfirmationContext: identityProcedure
    .input(confirmationReferenceSchema)
    .query(({ input }) => {
      const { confirmation } = getPages();
      return confirmation.loadPagesConfirmationContext(confirmation.captureConfirmation(input));
    }),
  searchConfirmationMembers: identityProcedure
    .input(confirmationReferenceSchema.extend({ query: z.unknown() }))
    .query(({ input }) => getPages().confirmation.readPagesConfirmationMembers(input)),
  confirm: identityProcedure
    .input(confirmationReferenceSchema.extend({ data: z.unknown() }))
    .mutation(({ input }) => getPages().admission.confirm(input, input.data)),

  listHostnames: identityProcedure.query(() => getPages().hostnames.list()),
  createHostname: identityProcedure
    .input(pageSchema.extend({ ...hostnameSchema.shape, certificate: certificateChoiceSchema }))
    .mutation(({ input }) => getPages().hostnames.create(input)),
  deleteHostname: identityProcedure
    .input(hostnameSchema)
    .mutation(({ input }) => getPages().hostnames.delete(input.hostname)),
});

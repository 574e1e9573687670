import * as z from 'zod';
import { getCustomModelService } from '#main/lib/agent-engines/engines.ts';
import { customModelInputSchema, customModelServerSchema } from '#shared/models/custom-models.ts';
import { identityProcedure, router } from './trpc.ts';

/** Procedures for the models that the user connects with their own key. */
export const customModelProcedures = router({
  list: identityProcedure.query(() => getCustomModelService().list()),
  /** This is a mutation because pages cache the input of a query, and this input holds the API key. */
  listServerModels: identityProcedure
    .input(customModelServerSchema)
    .mutation(({ input }) => getCustomModelService().listServerModels(input)),
  findLocalServers: identityProcedure.query(({ signal }) =>
    getCustomModelService().findLocalServers(signal),
  ),
  save: identityProcedure
    .input(customModelInputSchema)
    .mutation(({ input, signal }) => getCustomModelService().save(input, signal)),
  delete: identityProcedure
    .input(z.object({ key: z.string() }))
    .mutation(({ input }) => getCustomModelService().delete(input.key)),
});

import * as z from 'zod';
import { getBackgroundTasks, getCustomModelService } from '#main/lib/agent-engines/engines.ts';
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
  delete: identityProcedure.input(z.object({ key: z.string() })).mutation(async ({ input }) => {
    // Pages show at once that the model is gone, so nobody else may still have its API key then. Where this fails, the
    // next call of `listForBackgroundTasks` repeats it.
    await getBackgroundTasks()
      .setModel(input.key, false)
      .catch(() => {});
    getCustomModelService().delete(input.key);
  }),
  /** Returns the keys of the models that tasks in the background may use, or null if no such tasks can run here. */
  listForBackgroundTasks: identityProcedure.query(listForBackgroundTasks),
  setForBackgroundTasks: identityProcedure
    .input(z.object({ key: z.string(), isUsed: z.boolean() }))
    .mutation(({ input }) => getBackgroundTasks().setModel(input.key, input.isUsed)),
});

function listForBackgroundTasks(): Promise<string[] | null> {
  const own = getCustomModelService().list();
  return getBackgroundTasks().listModels(own.map(({ key }) => key));
}

import { identityProcedure, router } from '#main/rpc/trpc.ts';
import { eventStream } from '#shared/async/event-stream.ts';
import { brandProfileUpdateSchema } from '#shared/brand-memory/profile.ts';
import { brandMemoryUpdateSchema } from '#shared/brand-memory/update-schema.ts';
import { brandMemoryLocalDataProvider, getBrandMemory } from './brand-memories.ts';
import { readBrandOptions } from './brand-options.ts';

export const brandMemoryProcedures = router({
  get: identityProcedure.query(() => brandMemoryLocalDataProvider.read()),

  update: identityProcedure
    .input(brandMemoryUpdateSchema)
    .mutation(({ input }) => brandMemoryLocalDataProvider.update(input)),

  getProfile: identityProcedure.query(() => getBrandMemory().profiles.readView()),

  getOptions: identityProcedure.query(() => readBrandOptions()),

  saveProfile: identityProcedure
    .input(brandProfileUpdateSchema)
    .mutation(({ input }) => brandMemoryLocalDataProvider.saveProfile(input)),

  /** Yields when the text or the state of its generation may have changed. Looks for missed changes of the kits. */
  onChanged: identityProcedure.subscription(({ signal }) => {
    const { service } = getBrandMemory();
    const changes = eventStream(service.onChanged, signal);
    service.requestReconcile();
    return changes;
  }),
});

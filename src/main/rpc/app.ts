import { getApplicationVersion } from '#main/lib/config/release.ts';
import { getLanguage } from '#main/lib/desktop/language.ts';
import { serviceRegistry } from '#main/lib/system/lifecycle/service-registry.ts';
import { eventStream } from '#shared/async/event-stream.ts';
import { publicProcedure, router } from './trpc.ts';

export const appProcedures = router({
  info: publicProcedure.query(() => ({
    version: getApplicationVersion(),
    language: getLanguage(),
  })),

  /** The names of the running services, again after each change. */
  services: publicProcedure.subscription(async function* ({ signal }) {
    const changes = eventStream(serviceRegistry.onChanged, signal);
    yield serviceRegistry.names;
    for await (const _change of changes) yield serviceRegistry.names;
  }),
});

import * as z from 'zod';
import {
  getDynamicEmbeddedAppState,
  onDynamicEmbeddedAppConfigChanged,
} from '#main/lib/remote-config/client-config/adapters/embedded-apps.ts';
import { identityProcedure } from '#main/rpc/trpc.ts';
import { getWorkbenchNotices } from './workbench-notices.ts';

/** What the window that shows an embedded web application asks of it. They are part of the router `embeddedApps`. */
export const resourceProcedures = {
  notices: identityProcedure
    .input(z.object({ route: z.string().max(32) }))
    .subscription(async function* ({ input: { route }, signal }) {
      const notices = getWorkbenchNotices();
      const stopWatching = onDynamicEmbeddedAppConfigChanged(() => {
        const { configs } = getDynamicEmbeddedAppState();
        if (!Object.hasOwn(configs, route)) notices.send(route, { type: 'withdrawn' });
      });
      try {
        yield* notices.follow(route, signal);
      } finally {
        stopWatching();
      }
    }),

  answerQuestion: identityProcedure
    .input(z.object({ id: z.uuid(), isAgreed: z.boolean() }))
    .mutation(({ input }) => getWorkbenchNotices().answer(input.id, input.isAgreed)),
};

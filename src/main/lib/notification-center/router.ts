import * as z from 'zod';
import { identityProcedure, router } from '#main/rpc/trpc.ts';
import { eventStream } from '#shared/async/event-stream.ts';
import type { ProjectedMessage } from '#shared/notification-center/inbox.ts';
import { captureNotificationCenterSubscriptionLease } from './feature.ts';
import { getNotificationCenter } from './start.ts';

const onRevision = identityProcedure.input(z.object({ gateRevision: z.int() }));

/** Yields at once and after each change, until the inbox becomes another one. */
async function* follow(
  gateRevision: number,
  signal: AbortSignal | undefined,
): AsyncGenerator<undefined, void> {
  const lease = captureNotificationCenterSubscriptionLease(gateRevision);
  const changes = eventStream<void>(getNotificationCenter().changed.on, signal);
  do {
    lease.assertCurrent();
    yield undefined;
  } while (!(await changes.next()).done);
}

function readSummary(): { unreadCount: number; messages: ProjectedMessage[] } {
  const messages = getNotificationCenter().list();
  return { messages, unreadCount: messages.filter(({ readAt }) => readAt === undefined).length };
}

/** The messages that the service sends to the user. */
export const notificationCenterProcedures = router({
  status: onRevision.query(({ input }) => {
    captureNotificationCenterSubscriptionLease(input.gateRevision);
    return { ready: getNotificationCenter().isReady };
  }),
  summary: identityProcedure.query(readSummary),
  popupList: identityProcedure.query(() => getNotificationCenter().listPopups()),
  markRead: identityProcedure
    .input(z.object({ ids: z.array(z.string()).min(1).max(1000) }))
    .mutation(({ input }) => getNotificationCenter().markRead(input.ids)),
  onChanged: onRevision.subscription(({ input, signal }) => follow(input.gateRevision, signal)),
  onPopupChanged: onRevision.subscription(({ input, signal }) =>
    follow(input.gateRevision, signal),
  ),
});

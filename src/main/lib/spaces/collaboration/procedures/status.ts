import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { disposeAll } from '#shared/async/disposable.ts';
import { eventStream } from '#shared/async/event-stream.ts';
import type { SpacePush } from '#shared/spaces/conversation.ts';
import { watchDiagnosticSchema } from '#shared/spaces/watch-diagnostic.ts';
import type { CollaborationStatus } from '#shared/spaces/watch.ts';
import { getSpaceDevSession } from '../../api/dev-session.ts';
import {
  authorizeCollaborationWindow,
  describeCaller,
  resumeCollaborationRuntime,
} from '../access.ts';
import {
  getCollaborationRuntime,
  getCollaborationService,
  getSpacePushService,
  getVerifiedCollaborationScope,
} from '../current-runtime.ts';
import { captureRecoveryIdentity } from '../recovery-identity.ts';
import { spaceProcedure, windowProcedure } from './space-procedure.ts';

/** A change of a space. Without an id, any space may have changed. */
export interface SpaceChange {
  spaceId: string | null;
  change: Extract<SpacePush, { type: 'space' }>['change'];
}

export const statusProcedures = {
  status: windowProcedure.query(() => getCollaborationService().getStatus()),

  onContextChanged: windowProcedure.subscription(async function* ({
    signal,
  }): AsyncGenerator<CollaborationStatus, void> {
    const runtime = getCollaborationRuntime();
    const changes = eventStream(runtime.service.subscribeContext, signal);
    const release = runtime.use();
    try {
      yield runtime.service.getStatus();
      yield* changes;
    } finally {
      release();
    }
  }),

  onInvalidated: spaceProcedure.subscription(({ ctx, signal }) =>
    ctx.spaces.notices.follow(signal),
  ),

  /** Yields everything that the space service tells this computer of. */
  onStateChanged: spaceProcedure.subscription(({ signal }) =>
    eventStream(getSpacePushService().pushed.on, signal),
  ),

  onSpaceChanged: windowProcedure.subscription(async function* ({
    signal,
  }): AsyncGenerator<SpaceChange, void> {
    const runtime = getCollaborationRuntime();
    const { pushed, aligned } = getSpacePushService();
    const changes = eventStream<SpaceChange>((listener) => {
      const stops = [
        pushed.on((push) => {
          if (push.type === 'space') listener({ spaceId: push.spaceId, change: push.change });
        }),
        aligned.on(() => listener({ spaceId: null, change: 'updated' })),
      ];
      return () => disposeAll(stops);
    }, signal);
    const release = runtime.use();
    try {
      yield* changes;
    } finally {
      release();
    }
  }),

  /** Reconnects after the page has noticed that it was asleep. */
  resume: windowProcedure.mutation(async ({ ctx }) => {
    const runtime = getCollaborationRuntime();
    await resumeCollaborationRuntime(describeCaller(ctx.caller), {
      authorizeWindow: (request) => authorizeCollaborationWindow(request),
      captureRecoveryIdentity: () =>
        captureRecoveryIdentity({
          accounts: getAuthManagerV2(),
          getDevSession: () => getSpaceDevSession(),
          getVerifiedScope: getVerifiedCollaborationScope,
          isRunning: () => runtime.isRunning,
        }),
      recoverIdentity: (isCurrent) => runtime.recoverIdentity(isCurrent),
      recoveryBlocked: () => runtime.recoveryBlocked(),
    });
  }),

  recordClientDiagnostic: windowProcedure
    .input(watchDiagnosticSchema)
    .mutation(({ input: { event, fields } }) => {
      getCollaborationRuntime().log.record(event, fields);
    }),
};

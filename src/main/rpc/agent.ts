import { setSessionModelLevel } from '#main/lib/chat-sessions/lifecycle/session-model-level.ts';
import { submitWithSensitiveCheck } from '#main/lib/security/sensitive-data.ts';
import { respondWithSensitiveCheck } from '#main/lib/security/typed-replies.ts';
import { CodedError } from '#shared/errors.ts';
import { waitForChatIdentityScope } from '#main/auth/identity/scope.ts';
import {
  getModelCatalogService,
  getModelLevel,
  getSessionModelRouteService,
} from '#main/lib/agent-engines/engines.ts';
import { normalizeContextUsageSnapshot } from '#main/lib/agent-engines/diagnostics/context-usage.ts';
import { readSubChatContextUsageSnapshot } from '#main/lib/data/chats/context-usage.ts';
import { getChatSessions } from '#main/lib/chat-sessions/chat-sessions.ts';
import { runtimeInteractionCoordinator } from '#main/lib/permissions/interactions/interaction-coordinator.ts';
import {
  onPermissionModeChanged,
  permissionModeService,
} from '#main/lib/permissions/permission-mode-service.ts';
import { eventStream } from '#shared/async/event-stream.ts';
import { submitMessage } from '#main/lib/chat-sessions/submission/submit-message.ts';
import {
  interactionResponseSchema,
  openInteractionSchema,
} from '#shared/chat-session/interactions.ts';
import { modelSwitchSchema } from '#shared/chat-session/models.ts';
import { permissionModeChangeSchema } from '#shared/chat-session/permission-mode.ts';
import { replayTurnSchema, submitMessageSchema } from '#shared/chat-session/submit-message.ts';
import {
  followUpModeChangeSchema,
  queuedMessageSchema,
  queuedMessageUpdateSchema,
  queueOrderSchema,
  stopSchema,
  subChatSchema,
} from '#shared/chat-session/turn-queue.ts';
import { sensitiveMessageProcedures } from './sensitive-checks.ts';
import { identityProcedure, router } from './trpc.ts';

const inSubChat = identityProcedure.input(subChatSchema);
const onQueuedMessage = identityProcedure.input(queuedMessageSchema);

/** The procedures of a conversation. `src/shared/chat-session/README.md` describes their records. */
export const agentProcedures = router({
  ...sensitiveMessageProcedures,
  submitMessage: identityProcedure
    .input(submitMessageSchema)
    .mutation(({ ctx, input }) =>
      submitMessage(input, getChatSessions().sessions, ctx.caller?.documentId),
    ),
  replayTurn: identityProcedure
    .input(replayTurnSchema)
    .mutation(({ input }) => getChatSessions().replays.replayTurn(input)),
  stopByUser: identityProcedure
    .input(stopSchema)
    .mutation(({ input: { subChatId, turnId } }) =>
      getChatSessions().executor.stopTaskByUser(
        subChatId,
        turnId ? { hostTurnId: turnId } : undefined,
      ),
    ),
  getSnapshot: inSubChat.query(({ input }) =>
    getChatSessions().sessions.getSnapshot(input.subChatId),
  ),
  getPendingInteractions: inSubChat.query(({ input }) =>
    runtimeInteractionCoordinator.snapshot(input.subChatId),
  ),
  getContextUsage: inSubChat.query(({ input }) => {
    const stored = readSubChatContextUsageSnapshot(input.subChatId);
    return stored ? normalizeContextUsageSnapshot(stored) : null;
  }),
  getRunningTaskIds: identityProcedure.query(() => getChatSessions().sessions.getRunningTaskIds()),

  getQueueState: inSubChat.query(({ input }) =>
    getChatSessions().queue.getQueueState(input.subChatId),
  ),
  setFollowUpMode: identityProcedure
    .input(followUpModeChangeSchema)
    .mutation(({ input }) => getChatSessions().queue.setFollowUpMode(input.subChatId, input.mode)),
  resumeQueue: inSubChat.mutation(({ input }) =>
    getChatSessions().queue.resumeQueue(input.subChatId),
  ),
  clearQueue: inSubChat.mutation(({ input }) =>
    getChatSessions().queue.clearQueue(input.subChatId),
  ),
  sendQueuedNow: onQueuedMessage.mutation(({ input }) =>
    getChatSessions().queue.sendQueuedNow(input.subChatId, input.id),
  ),
  steerQueuedMessage: onQueuedMessage.mutation(({ input }) =>
    getChatSessions().queue.steerQueuedMessage(input.subChatId, input.id),
  ),
  removeQueuedMessage: onQueuedMessage.mutation(({ input }) =>
    getChatSessions().queue.removeQueuedMessage(input.subChatId, input.id),
  ),
  updateQueuedMessage: identityProcedure
    .input(queuedMessageUpdateSchema)
    .mutation(({ ctx, input }) =>
      submitWithSensitiveCheck(
        input,
        { origin: 'local', owner: ctx.caller?.documentId },
        ({ prompt, userMessageParts }) =>
          getChatSessions().queue.updateQueuedMessage({ ...input, prompt, userMessageParts }),
      ),
    ),
  reorderQueue: identityProcedure
    .input(queueOrderSchema)
    .mutation(({ input }) =>
      getChatSessions().queue.reorderQueue(input.subChatId, input.ids, input.queueVersion),
    ),
  /** Holds a queued message for editing while the page stays subscribed. Yields whether it got the hold. */
  editQueuedMessage: onQueuedMessage.subscription(async function* ({ ctx, input, signal }) {
    const { queue } = getChatSessions();
    const isHeld = await queue.beginQueuedMessageEdit(
      input.subChatId,
      input.id,
      ctx.caller?.documentId,
    );
    try {
      yield isHeld;
      await new Promise((resolve) => signal?.addEventListener('abort', resolve, { once: true }));
    } finally {
      if (isHeld) {
        await waitForChatIdentityScope(ctx.scope);
        await queue.cancelQueuedMessageEdit(input.subChatId, input.id);
      }
    }
  }),

  respond: identityProcedure
    .input(interactionResponseSchema)
    .mutation(({ ctx, input }) =>
      respondWithSensitiveCheck(input, { origin: 'local', owner: ctx.caller?.documentId }),
    ),
  disableQuestionAutoSelect: identityProcedure
    .input(openInteractionSchema)
    .mutation(({ input }) =>
      runtimeInteractionCoordinator.disableQuestionAutoSelect(input.toolUseId),
    ),
  getMode: identityProcedure.query(() => permissionModeService.refreshAvailableState()),
  setMode: identityProcedure
    .input(permissionModeChangeSchema)
    .mutation(({ input }) => permissionModeService.setMode(input.mode)),
  /** Yields the mode in force whenever another window, the system or a policy may have changed it. */
  modeChanges: identityProcedure.subscription(async function* ({ signal }) {
    const changes = eventStream<void>(onPermissionModeChanged, signal);
    for await (const _change of changes) yield permissionModeService.getState();
  }),

  listModels: identityProcedure.query(() => getModelCatalogService().getDevizOvevModels()),
  switchModel: identityProcedure
    .input(modelSwitchSchema)
    .mutation(async ({ input: { subChatId, targetModeKey: level } }) => {
      const deps = { routes: getSessionModelRouteService(), getModelLevel };
      const selection = await setSessionModelLevel({ subChatId, level }, deps);
      if (selection.status === 'not-found') throw new CodedError('SUB_CHAT_NOT_FOUND');
      return { status: selection.status, route: selection.route };
    }),
});

import { getSessionModelRouteService } from '#main/lib/agent-engines/engines.ts';
import { getLocalInferenceProduct } from '#main/lib/agent-engines/local-inference/exposure/start.ts';
import { getLocalModelRuntime } from '#main/lib/agent-engines/local-inference/sessions/local-model-runtime.ts';
import { getLocalModelSessions } from '#main/lib/agent-engines/local-inference/sessions/local-model-sessions.ts';
import { identityProcedure, router } from '#main/rpc/trpc.ts';
import { eventStream } from '#shared/async/event-stream.ts';
import { subChatSchema } from '#shared/chat-session/turn-queue.ts';
import { CodedError } from '#shared/errors.ts';
import { getChatLifecycle } from '../lifecycle/chat-lifecycle.ts';
import { continueOnNewerModel } from './continue-conversation.ts';

const onProduct = identityProcedure.use(async ({ next }) => {
  if (await getLocalInferenceProduct()) return next();
  const message = 'Local inference is not registered on this platform';
  throw new CodedError('PRECONDITION_FAILED', { message });
});
const onConversation = onProduct.input(subChatSchema);

/** Serves conversations that run on the model of this device. */
export const localModelSessionProcedures = router({
  /** Says who holds the model, unless the conversation runs on another one. */
  getSnapshot: identityProcedure.input(subChatSchema).query(({ input }) => {
    const sessions = getLocalModelSessions();
    return sessions.withContinuation(sessions.readSnapshot(input.subChatId, { localOnly: true }));
  }),
  changes: identityProcedure.subscription(({ signal }) =>
    eventStream(getLocalModelSessions().onChanged, signal),
  ),
  /** Starts the server, also after a failure. */
  start: onConversation.mutation(({ input }) =>
    getLocalModelRuntime().ensureLocalModelSessionRuntime(input.subChatId, { allowRetry: true }),
  ),
  /** Starts the server before the first message of a new task, and says how that went. */
  startForNewTask: onProduct.query(() => getLocalModelRuntime().ensureLocalModelHomeRuntime()),
  end: onConversation.mutation(({ input }) =>
    getLocalModelSessions().endLocalModelSession(input.subChatId),
  ),
  continueOnNewerModel: onConversation.mutation(({ input }) =>
    continueOnNewerModel(input.subChatId, {
      sessions: getLocalModelSessions(),
      forks: getChatLifecycle().forks,
      routes: getSessionModelRouteService(),
    }),
  ),
});

import * as z from 'zod';
import { getChatWithDetails } from '#main/lib/data/chats/read-chats.ts';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import type { AppScope } from '#shared/apps/installed-apps.ts';
import type { AppViewIntent } from '#shared/apps/views.ts';
import { isRecord } from '#shared/json.ts';
import type { CapabilityContext } from '../runtime/app-runtime.ts';
import type { AppViews } from './app-views.ts';
import { findSessionTask } from './operations/app-sessions.ts';

const openSchema = z.looseObject({ sessionId: z.string().optional() });
const targetSchema = z.strictObject({ viewInstanceId: z.string() });

type Views = Pick<AppViews, 'mounts' | 'registry' | 'handleCapability'>;

/** Serves the capability "views" of application code: events for open views, and views beside conversations. */
export async function serveViewRequest(
  { mounts, registry, handleCapability }: Views,
  { appId, installationId }: AppScope,
  operation: string,
  payload: unknown,
  context: CapabilityContext,
): Promise<unknown> {
  const { signal, deadlineAt, trustedContext = {} } = context;
  const scope = { appId, installationId };
  const caller = { assertCurrent: () => signal.throwIfAborted() };
  switch (operation) {
    case 'open': {
      const { sessionId, ...intent } = openSchema.parse(payload);
      const subChatId =
        sessionId === undefined
          ? findConversationOfCall(trustedContext)
          : findConversationOfSession(appId, sessionId);
      const { viewInstanceId } = await mounts.openForSession(
        appId,
        { kind: 'native', sessionId: subChatId },
        // The service checks it.
        intent as unknown as AppViewIntent,
        { signal, deadlineAt },
        caller,
      );
      return { viewInstanceId };
    }
    case 'close': {
      const { viewInstanceId } = targetSchema.parse(payload);
      const record = registry.find(scope, viewInstanceId);
      if (!record) return { changed: false };
      const { view } = trustedContext;
      const closesCurrent = isRecord(view) && view.routeId === record.origin?.routeId;
      const mount = { viewInstanceId, container: record.container };
      return mounts.close(scope, mount, { closesCurrent }, { signal, deadlineAt }, caller);
    }
    case 'presentation': {
      const { viewInstanceId } = targetSchema.parse(payload);
      return mounts.presentationForHost(scope, viewInstanceId, { signal, deadlineAt });
    }
    default:
      return handleCapability({ capability: 'views', operation, payload }, context);
  }
}

/** The host has said which conversation the call serves. */
function findConversationOfCall({
  chat,
  mainSession,
}: NonNullable<CapabilityContext['trustedContext']>): string {
  const served = [chat, mainSession].find((one) => isRecord(one) && typeof one.id === 'string');
  if (served) return (served as { id: string }).id;
  const message = 'The call serves no conversation, so it must name a session';
  throw new AgentCapabilityError('NO_ACTIVE_APP_CONTEXT', message);
}

function findConversationOfSession(appId: string, sessionId: string): string {
  const task = findSessionTask(appId, sessionId);
  const subChat = task && getChatWithDetails(task.chatId)?.subChats[0];
  if (subChat) return subChat.id;
  throw new AgentCapabilityError('SESSION_NOT_FOUND', 'Session not found');
}

import path from 'node:path';
import { getChatSessions } from '#main/lib/chat-sessions/chat-sessions.ts';
import {
  type AgentTurnEventStream,
  agentTurnEventStream,
} from '#main/lib/chat-sessions/turn-events/agent-turn-event-stream.ts';
import type { TurnExtensions } from '#main/lib/chat-sessions/turns/turn-extensions.ts';
import { getDeviceUserDataDir } from '#main/lib/data/paths/path-manager.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
import { readChatFeedbackWorkDir } from '../timeline/chat-context.ts';
import { FileWorkbenchDeliveryRepository } from './delivery-repository.ts';
import { workbenchDeliveryRegistry, WorkbenchDeliveryService } from './delivery-service.ts';

const log = createCategoryLogger('WorkbenchDelivery');

let initialized: WorkbenchDeliveryService | undefined;

/** Returns the application's service. The first call also removes old records. */
export function initializeWorkbenchDelivery(userDataDirectory: string): WorkbenchDeliveryService {
  if (initialized) return initialized;
  const repository = openRepository(userDataDirectory);
  repository.prune().catch((error: unknown) => {
    log.warn('Workbench delivery retention maintenance failed', { error: errorMessage(error) });
  });
  initialized = new WorkbenchDeliveryService({
    repository,
    registry: workbenchDeliveryRegistry,
    onError: (error) =>
      log.warn('Workbench delivery recording failed', { error: errorMessage(error) }),
  });
  return initialized;
}

/** Returns what the turns of a conversation have delivered, for the diagnostic package. */
export function readWorkbenchDeliveries(subChatId: string): Promise<object[]> {
  return openRepository(getDeviceUserDataDir()).list(subChatId);
}

/** Records the results of turns on workbenches. The service is created by the first of them. */
export function startWorkbenchDelivery(): Dispose {
  return followWorkbenchTurns({
    extensions: getChatSessions().extensions,
    turnEvents: agentTurnEventStream,
    getService: () => initializeWorkbenchDelivery(getDeviceUserDataDir()),
    getWorkDirectory: (chatId) => readChatFeedbackWorkDir(chatId),
  });
}

interface Deps {
  extensions: Pick<TurnExtensions, 'scopes' | 'consumers'>;
  turnEvents: Pick<AgentTurnEventStream, 'subscribe'>;
  getService: () => WorkbenchDeliveryService;
  getWorkDirectory: (chatId: string) => string | null;
}

export function followWorkbenchTurns({
  extensions: { scopes, consumers },
  turnEvents,
  getService,
  getWorkDirectory,
}: Deps): Dispose {
  let service: WorkbenchDeliveryService | undefined;
  const registrations = [
    scopes.register((turn) => {
      const { hostTurnId: turnId, chatId, subChatId, policy, signal, startedAt } = turn;
      if (!policy.workbench) return () => {};
      const followed = (service = getService());
      const noteStop = (): void =>
        followed.markCancellation(turnId, turn.stopped?.isByUser ? 'user' : 'system');
      if (signal.aborted) noteStop();
      else signal.addEventListener('abort', noteStop, { once: true });
      followed.start({
        turnId,
        chatId,
        subChatId,
        workbenchId: policy.workbench.vadavorId,
        attemptId: turn.assistantMessageId,
        startedAtMs: startedAt.getTime(),
        workDirectory: getWorkDirectory(chatId) ?? undefined,
      });
      return () => {};
    }),
    consumers.register({
      onEvent: ({ hostTurnId }, event) => service?.observeStep(hostTurnId, event),
    }),
    turnEvents.subscribe((_subChatId, event) => service?.observe(event), { userMessages: false }),
    () => service?.stop(),
  ];
  return () => disposeAll(registrations);
}

const openRepository = (userDataDirectory: string): FileWorkbenchDeliveryRepository =>
  new FileWorkbenchDeliveryRepository(path.join(userDataDirectory, 'data', 'workbench-delivery'));

import type { ChatSessions } from '#main/lib/chat-sessions/create-chat-sessions.ts';
import type { AgentTurnEventStream } from '#main/lib/chat-sessions/turn-events/agent-turn-event-stream.ts';
import { listConversationsOfChats } from '#main/lib/data/chats/delete-chats.ts';
import type { TurnInputRepository } from '#main/lib/data/turn-inputs/turn-input-repository.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import type { SessionHost } from '../session-sdk/api.ts';
import {
  type AcpConsumerDescriptor,
  registerAcpConsumer,
  unregisterAcpConsumer,
} from '../session-sdk/acp-consumers.ts';
import { DesktopSessionSdkError } from '../session-sdk/errors.ts';
import type { SessionSdkProviders } from '../session-sdk/session-sdk.ts';
import {
  createPersonalAssistantControlProvider,
  enforceOperationControl,
  operationControls,
} from './operation-control.ts';
import { sessionOutputProvider } from './session-output.ts';
import { createTurnProvider } from './session-turns.ts';

const personalAssistantConsumer: AcpConsumerDescriptor = {
  id: 'personal-assistant',
  access: 'device-gateway',
  runtimeMethods: [
    'changeOperationControl',
    'dispatchAcp',
    'getOperationControl',
    'getSessionOutput',
    'getTurn',
    'listTurns',
  ],
  acpMethods: ['session/prompt'],
  maxActiveWritersPerSession: 1,
  maxActiveSessions: 1,
};

interface Deps {
  extensions: ChatSessions['extensions'];
  turnEvents: Pick<AgentTurnEventStream, 'subscribe'>;
  host: Pick<SessionHost, 'getSession'>;
  createContext: Parameters<typeof createTurnProvider>[0];
}

export interface AssistantAccess {
  providers: Pick<
    SessionSdkProviders,
    'operationControlProvider' | 'sessionOutputProvider' | 'turnProvider'
  >;
  dispose: Dispose;
}

/** Lets the user's personal assistant read their tasks, and continue those that they have handed over, until disposed. */
export function openAssistantAccess({
  extensions,
  turnEvents,
  host,
  createContext,
}: Deps): AssistantAccess {
  const controls = operationControls;
  const stopEnforcing = enforceOperationControl({ controls, extensions, turnEvents });
  registerAcpConsumer(personalAssistantConsumer);
  return {
    providers: {
      operationControlProvider: createPersonalAssistantControlProvider({
        controls,
        runtimeStatus: async (sessionId) =>
          (await host.getSession({ sessionId })).session.runtimeState,
      }),
      sessionOutputProvider,
      turnProvider: createTurnProvider(createContext),
    },
    dispose() {
      unregisterAcpConsumer(personalAssistantConsumer.id);
      stopEnforcing();
      controls.clear();
    },
  };
}

interface IdleDeps {
  sessions: Pick<ChatSessions['sessions'], 'hasPendingExecution'>;
  inputs: Pick<TurnInputRepository, 'getSnapshot'>;
}

/** Throws while anything runs or waits in the task. The assistant's messages come after the user's, and never between them. */
export function assertSessionIdle(sessionId: string, { sessions, inputs }: IdleDeps): void {
  const isBusy = listConversationsOfChats([sessionId]).some(
    ({ id }) => sessions.hasPendingExecution(id) || inputs.getSnapshot(id).items.length > 0,
  );
  if (!isBusy) return;
  throw new DesktopSessionSdkError('FAILED_PRECONDITION', 'SESSION_BUSY', 'the session is busy');
}

import type { TurnExtensions } from '#main/lib/chat-sessions/turns/turn-extensions.ts';
import type { AgentTurnEventStream } from '#main/lib/chat-sessions/turn-events/agent-turn-event-stream.ts';
import { findChatIdOfSubChat } from '#main/lib/data/workspaces/chat-directories.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { isAssistantMessage } from '#shared/messages/foreign-messages.ts';
import type { TurnInputSource } from '#shared/turn-inputs.ts';
import type { OperationControlProvider, SessionActor, SessionState } from '../session-sdk/api.ts';
import { DesktopSessionSdkError } from '../session-sdk/errors.ts';

interface Control {
  ownerType: SessionActor;
  /** Rises with each change. */
  revision: number;
}

/** Knows which tasks the personal assistant may continue. When the application ends, they all belong to the user again. */
export class OperationControls {
  readonly #controls = new Map<string, Control>();
  readonly #changed = new Emitter();
  readonly onChanged = this.#changed.on;

  read(chatId: string): Control {
    return this.#controls.get(chatId) ?? { ownerType: 'user', revision: 0 };
  }

  change(chatId: string, ownerType: SessionActor): void {
    const { ownerType: known, revision } = this.read(chatId);
    if (known === ownerType) return;
    this.#controls.set(chatId, { ownerType, revision: revision + 1 });
    this.#changed.emit();
  }

  /** Gives all tasks back to the user. */
  clear(): void {
    this.#controls.clear();
    this.#changed.emit();
  }
}

export const operationControls = new OperationControls();

interface ProviderDeps {
  controls: OperationControls;
  /** Throws if the user has no such task. */
  runtimeStatus: (sessionId: string) => Promise<SessionState>;
}

/** Tells other devices who operates a task, and lets the user hand it over. */
export function createPersonalAssistantControlProvider({
  controls,
  runtimeStatus,
}: ProviderDeps): OperationControlProvider {
  const getOperationControl: OperationControlProvider['getOperationControl'] = async ({
    sessionId,
  }) => {
    const sessionStatus = await runtimeStatus(sessionId);
    const { ownerType, revision } = controls.read(sessionId);
    const control = { ownerType, revision: String(revision), sessionStatus, releaseAt: null };
    return { sessionId, control };
  };
  return {
    getOperationControl,
    async changeOperationControl({ sessionId, context, ownerType, expectedRevision }) {
      if (context.actorType === 'personal_assistant') {
        const message = 'Only a user can change operation control';
        throw new DesktopSessionSdkError('PERMISSION_DENIED', 'INVALID_REQUEST', message);
      }
      const { control } = await getOperationControl({ sessionId });
      if ((expectedRevision ?? control.revision) !== control.revision) {
        const message = 'the operation control has changed';
        throw new DesktopSessionSdkError('ABORTED', 'SESSION_BUSY', message);
      }
      controls.change(sessionId, ownerType);
      return getOperationControl({ sessionId });
    },
  };
}

const userSources: readonly (TurnInputSource | undefined)[] = [
  'desktop',
  'im',
  'mobile-remote',
  'remote-control',
];

interface EnforcementDeps {
  controls: OperationControls;
  extensions: Pick<TurnExtensions, 'guards' | 'inputAcceptors'>;
  turnEvents: Pick<AgentTurnEventStream, 'subscribe'>;
}

/**
 * Lets the assistant write only in tasks that it operates, until disposed. Whatever the user does in a task, on any device,
 * takes it back.
 */
export function enforceOperationControl({
  controls,
  extensions,
  turnEvents,
}: EnforcementDeps): Dispose {
  const takeBack = (subChatId: string): void => {
    const chatId = findChatIdOfSubChat(subChatId);
    if (chatId !== undefined) controls.change(chatId, 'user');
  };
  const disposals = [
    extensions.inputAcceptors.register((params) => {
      const { chatId, userMessageMetadata, turnInputSource } = params;
      if (!isAssistantMessage(userMessageMetadata)) {
        if (userSources.includes(turnInputSource)) controls.change(chatId, 'user');
      } else if (controls.read(chatId).ownerType !== 'personal_assistant') throw operatedByUser();
      return params;
    }),
    extensions.guards.register((operation, subChatId) => {
      // Only an accepted message says who has written it.
      if (operation !== 'submit-message') takeBack(subChatId);
    }),
    turnEvents.subscribe((subChatId, { type }) => {
      if (type === 'turn.cancelled') takeBack(subChatId);
    }),
  ];
  return () => disposeAll(disposals);
}

function operatedByUser(): DesktopSessionSdkError {
  const message = 'the session is operated by another actor';
  return new DesktopSessionSdkError('PERMISSION_DENIED', 'INVALID_REQUEST', message);
}

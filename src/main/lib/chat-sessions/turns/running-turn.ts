import { randomUUID } from 'node:crypto';
import type { StoredMessage } from '#main/lib/data/messages/stored-message.ts';
import type { StreamingSnapshot } from '#shared/chat-session/window-events.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { TaskStatus } from '#shared/messages/message.ts';
import type { SessionEventOf } from '#shared/messages/session-events.ts';

/** Why a turn ends before it is done. */
export interface TurnStop {
  taskStatus: Extract<TaskStatus, 'cancelled' | 'interrupted'>;
}

export type UserDecision = Omit<SessionEventOf<'permission-result'>, 'type'>;

interface RunningTurnInput {
  chatId: string;
  subChatId: string;
  identityScope: LocalIdentityScope;
  /** "plan": the agent only says what it would do. */
  mode?: 'agent' | 'plan';
}

/** The one turn of a conversation, from the moment its input leaves the queue until nothing of it runs. */
export class RunningTurn {
  readonly chatId: string;
  readonly subChatId: string;
  readonly identityScope: LocalIdentityScope;
  readonly mode: 'agent' | 'plan';
  /** By which everything outside the engine knows the turn. */
  readonly hostTurnId = randomUUID();
  /** Another one after each message that joins the turn. */
  assistantMessageId = randomUUID();
  /** The answer tells of an error. */
  hasFailed = false;
  /** Settles when nothing of it runs any more. */
  completion: Promise<void> = Promise.resolve();
  /** Set while the answer is being written. */
  readAnswer: (() => Omit<StreamingSnapshot, 'pendingInteractions'>) | undefined;
  /** Set while the agent is heard. The message has joined the turn: what follows answers it too. */
  onSteerBoundary: ((message: StoredMessage) => void) | undefined;
  /** Set while the agent is heard. Keeps in the answer what the user has decided about a call. */
  onDecision: ((decision: UserDecision) => void) | undefined;
  readonly #abort = new AbortController();

  constructor({ chatId, subChatId, identityScope, mode = 'agent' }: RunningTurnInput) {
    this.chatId = chatId;
    this.subChatId = subChatId;
    this.identityScope = identityScope;
    this.mode = mode;
  }

  get signal(): AbortSignal {
    return this.#abort.signal;
  }

  get stopped(): TurnStop | undefined {
    return this.signal.aborted ? (this.signal.reason as TurnStop) : undefined;
  }

  /** The first reason counts. */
  stop(reason: TurnStop): void {
    this.#abort.abort(reason);
  }
}

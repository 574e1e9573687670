import { randomUUID } from 'node:crypto';
import type { StoredMessage } from '#main/lib/data/messages/stored-message.ts';
import type { TurnInputParams } from '#main/lib/data/turn-inputs/turn-input.ts';
import type { StreamingSnapshot } from '#shared/chat-session/window-events.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { TaskStatus } from '#shared/messages/message.ts';
import type { SessionEventOf } from '#shared/messages/session-events.ts';

/** Why a turn ends before it is done. */
export interface TurnStop {
  taskStatus: Extract<TaskStatus, 'cancelled' | 'interrupted'>;
}

export type UserDecision = SessionEventOf<'permission-result' | 'ask-user-question-result'>;

export interface RunningTurnInput {
  chatId: string;
  subChatId: string;
  identityScope: LocalIdentityScope;
  /** "plan": the agent only says what it would do. */
  mode?: 'agent' | 'plan';
  /** Who asks, and from where. */
  callerContext?: TurnInputParams['callerContext'];
  /** The run of an application that the turn belongs to. */
  ownerRunId?: string;
}

/** The one turn of a conversation, from the moment its input leaves the queue until nothing of it runs. */
export class RunningTurn {
  readonly chatId: string;
  readonly subChatId: string;
  readonly identityScope: LocalIdentityScope;
  readonly mode: 'agent' | 'plan';
  readonly callerContext: RunningTurnInput['callerContext'];
  readonly ownerRunId: string | undefined;
  readonly startedAt = new Date();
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
  /** The agent takes further messages. */
  steerReady = false;
  #announceSteerReady = (): void => {};
  /** Settles when the agent takes further messages; never when the turn ends before. */
  readonly whenSteerReady = new Promise<void>((resolve) => {
    this.#announceSteerReady = resolve;
  });
  readonly #abort = new AbortController();

  constructor(input: RunningTurnInput) {
    this.chatId = input.chatId;
    this.subChatId = input.subChatId;
    this.identityScope = input.identityScope;
    this.mode = input.mode ?? 'agent';
    this.callerContext = input.callerContext;
    this.ownerRunId = input.ownerRunId;
  }

  markSteerReady(): void {
    this.steerReady = true;
    this.#announceSteerReady();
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

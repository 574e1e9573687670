import { desc, eq, and } from 'drizzle-orm';
import { captureSharedChatIdentityOwner, getAuthManagerV2 } from '#main/auth/accounts.ts';
import {
  type IdentityStatusSource,
  onIdentityChanged,
} from '#main/auth/identity/follow-identity.ts';
import {
  assertLocalIdentityScope,
  captureDataOwner,
  runWithChatIdentityScope,
} from '#main/auth/identity/scope.ts';
import { taskEventBus } from '#main/lib/chat-sessions/task-event-bus.ts';
import { subChats } from '#main/lib/data/chats/schema.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { messages } from '#main/lib/data/messages/schema.ts';
import { parseMetadata } from '#main/lib/data/messages/stored-message.ts';
import { LazyService } from '#main/lib/system/lifecycle/lazy-service.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { assertFeedbackIdentityAccess, rootMessageId } from './chat-context.ts';
import { FeedbackScopeChangedError } from './types.ts';

const waitMs = 15_000;

/** A turn that was cut off, on which the user may give feedback. */
export interface InterruptionTarget {
  subChatId: string;
  messageId: string;
  sessionId: string;
  turnId: string;
}

interface Observer {
  next: (targets: readonly InterruptionTarget[]) => void;
  error: (error: unknown) => void;
}

interface Deps {
  accounts: IdentityStatusSource;
  /** Returns the digest of the signed-in account. */
  getOwner: () => string;
}

/** Finds the turn that was cut off at the end of a conversation. */
export class InterruptionTargets {
  readonly #deps: Deps;
  readonly #changed = new Emitter();
  #isFollowing = false;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Reports the conversation's targets now and on every change, until disposed or until the identity changes. */
  observeNativeInterruptionTargets(subChatId: string, observer: Observer): Dispose {
    const readTargets = this.#openReader(subChatId);
    const push = (): void => {
      try {
        observer.next(readTargets());
      } catch (error) {
        stop();
        observer.error(error);
      }
    };
    const stop = this.#changed.on(push);
    push();
    return stop;
  }

  /** Returns the conversation's target or null. With `wait`, it waits up to 15 seconds for one. */
  async resolveNativeInterruptionTarget(
    subChatId: string,
    wait = false,
  ): Promise<InterruptionTarget | null> {
    const readTargets = this.#openReader(subChatId);
    const [target] = readTargets();
    if (target || !wait) return target ?? null;
    let stop: Dispose = () => {};
    let timer: NodeJS.Timeout | undefined;
    try {
      return await new Promise((resolve, reject) => {
        timer = setTimeout(() => resolve(null), waitMs);
        stop = this.#changed.on(() => {
          try {
            const [found] = readTargets();
            if (found) resolve(found);
          } catch (error) {
            reject(error);
          }
        });
      });
    } finally {
      clearTimeout(timer);
      stop();
    }
  }

  /** Returns a function that reads the targets for the identity that is active now, and throws once another one is. */
  #openReader(subChatId: string): () => readonly InterruptionTarget[] {
    this.#follow();
    const { getOwner } = this.#deps;
    const scope = captureDataOwner();
    const owner = getOwner();
    const read = (): readonly InterruptionTarget[] => {
      if (scope) assertLocalIdentityScope(scope);
      if (getOwner() !== owner) throw new FeedbackScopeChangedError('Feedback identity changed');
      assertFeedbackIdentityAccess({ subChatId });
      return readStoredTargets(subChatId);
    };
    return () => (scope ? runWithChatIdentityScope(scope, read) : read());
  }

  #follow(): void {
    if (this.#isFollowing) return;
    this.#isFollowing = true;
    const announce = (): void => this.#changed.emit();
    onIdentityChanged(this.#deps.accounts, announce);
    for (const event of ['task:cancelled', 'task:completed', 'task:interrupted'] as const) {
      taskEventBus.on(event, announce);
    }
  }
}

/** Returns the conversation's last answer if it was cut off. */
function readStoredTargets(subChatId: string): InterruptionTarget[] {
  const last = getDatabase()
    .select({
      messageId: messages.messageId,
      metadata: messages.metadata,
      sessionId: subChats.sessionId,
    })
    .from(messages)
    .innerJoin(subChats, eq(subChats.id, messages.subChatId))
    .where(and(eq(messages.subChatId, subChatId), eq(messages.role, 'assistant')))
    .orderBy(desc(messages.sequence))
    .limit(1)
    .get();
  if (!last) return [];
  const metadata = parseMetadata(last.metadata);
  const { status, feedbackReportedTarget, forkFeedbackSourceMessageId } = metadata;
  // An answer that a crash cut off names no session of its own.
  const sessionId = typeof metadata.sessionId === 'string' ? metadata.sessionId : last.sessionId;
  if (status !== 'cancelled' || feedbackReportedTarget || forkFeedbackSourceMessageId) return [];
  const { messageId } = last;
  return sessionId
    ? [{ subChatId, messageId, sessionId, turnId: rootMessageId(messageId, metadata) }]
    : [];
}

const interruptionTargets = new LazyService(
  () =>
    new InterruptionTargets({
      accounts: getAuthManagerV2(),
      getOwner: captureSharedChatIdentityOwner,
    }),
);

export const getInterruptionTargets = interruptionTargets.get;

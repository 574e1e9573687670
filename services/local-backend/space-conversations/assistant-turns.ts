import { randomUUID } from 'node:crypto';
import { delay } from '#shared/async/abort.ts';
import type { SessionEvent } from '#shared/cloud-sessions/protocol.ts';
import { errorCode, errorMessage } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import type {
  SpaceInteraction,
  SpaceInteractionAnswer,
  SpaceMessage,
  SpaceMessagesPage,
} from '#shared/spaces/conversation.ts';
import type { SessionService } from '../sessions/session-service.ts';
import type { Session } from '../sessions/session-store.ts';
import type { SpaceService } from '../spaces/space-service.ts';
import { createTurnPrompt } from './agent-prompts.ts';
import { AnswerContent, encodeLines } from './answer-content.ts';
import type { ConversationStore, StoredMessage } from './conversation-store.ts';
import { OpenQuestions } from './open-questions.ts';
import { findLostContext } from './refused-conversation.ts';
import type { MessageFile, SpaceFiles } from './space-files.ts';

interface Options {
  store: ConversationStore;
  sessions: SessionService;
  spaces: Pick<SpaceService, 'listMembers' | 'findAssistant'>;
  files: SpaceFiles;
  /** Returns how the user wants to be called. Only a personal assistant knows that. */
  findUserTitle: (spaceId: string) => string | undefined;
  /** Called after the conversation has changed. */
  onChange: (spaceId: string, scopes: string[]) => void;
}

/** An answer that the assistant of a space is writing. */
interface Answer {
  id: string;
  spaceId: string;
  /** The identity whose model and access the turn uses. */
  actorId: string | undefined;
  session?: Session;
  content?: AnswerContent;
  questions: OpenQuestions;
}

/** How a turn has ended. */
interface Ending {
  outcome: NonNullable<SpaceMessage['outcome']>;
  /** Set if the log does not say why the turn has failed. */
  error?: unknown;
}

/** Members' computers hear of a growing answer about three times a second. */
const updateIntervalMs = 350;
const maxPromptLength = 200_000;
/** The conversation keeps what the log of its session says, so that need not grow for years. */
const maxLogEvents = 20_000;

/** The owner of a space's session. No user has such an identity, so nobody's list of tasks shows it. */
export function ownerOf(spaceId: string): string {
  return `space:${spaceId}`;
}

/** Runs the turns of the spaces' assistants: in each space one at a time, all in the same session. */
export class AssistantTurns {
  readonly #options: Options;
  readonly #answers = new Map<string, Answer>();
  readonly #closing = new AbortController();

  constructor(options: Options) {
    this.#options = options;
  }

  /** Has the assistant read the waiting messages, or go on with the answer that an earlier process has begun. */
  start(spaceId: string): void {
    if (this.#answers.has(spaceId) || this.#closing.signal.aborted) return;
    const { store, onChange } = this.#options;
    const known = store.answerOf(spaceId);
    const id = known ?? this.#begin(spaceId);
    if (id === undefined) return;
    const answer: Answer = {
      id,
      spaceId,
      actorId: this.#findActor(spaceId, id),
      questions: new OpenQuestions(store, spaceId, id),
    };
    this.#answers.set(spaceId, answer);
    if (known === undefined) onChange(spaceId, ['messages', 'status']);
    void this.#run(answer);
  }

  /** Adds to a message what is not stored yet. */
  complete(message: SpaceMessage): SpaceMessage {
    const { id, content } = this.#answers.get(message.spaceId) ?? {};
    if (!content || id !== message.messageId) return message;
    return { ...message, text: content.text, structuredContent: encodeLines(content.lines) };
  }

  describe(spaceId: string): SpaceMessagesPage['assistant'] {
    const answer = this.#answers.get(spaceId);
    const waiting = this.#options.store.listFor(spaceId);
    const activity = answer && !answer.questions.isEmpty ? 'waiting' : 'running';
    return {
      state: answer ? activity : 'idle',
      messageId: answer?.id ?? null,
      queuedMessageIds: waiting.map(({ message }) => message.messageId),
    };
  }

  /** Returns whether the message is an answer that is being written, or a question that is open. */
  isBusyWith(spaceId: string, messageId: string): boolean {
    const { id, questions } = this.#answers.get(spaceId) ?? {};
    return id === messageId || questions?.find(messageId) !== undefined;
  }

  /** Stops the answer if it is still being written. */
  stop(spaceId: string, answerId: string): void {
    const answer = this.#answers.get(spaceId);
    if (answer?.id === answerId) void this.#cancel(answer);
  }

  /** Stops the answer that uses what belongs to one of the identities. */
  stopFor(spaceId: string, identityIds: readonly string[]): void {
    const { id, actorId = '' } = this.#answers.get(spaceId) ?? {};
    if (id !== undefined && identityIds.includes(actorId)) this.stop(spaceId, id);
  }

  /** Passes on a member's answer to a question. Only the first valid one counts. */
  settle(
    { spaceId, outputId, reply }: SpaceInteraction,
    identityId: string,
  ): { status: number; body: SpaceInteractionAnswer } {
    const { sessions, spaces, onChange } = this.#options;
    const answer = this.#answers.get(spaceId);
    const question = answer?.questions.find(outputId);
    const closed = { status: 409, body: { outputId, code: 'QUESTION_CLOSED' } } as const;
    if (!answer?.session || !question) return closed;
    const read = question.read(reply);
    if ('errors' in read)
      return {
        status: 400,
        body: { outputId, code: 'INVALID_SUBMISSION', fieldErrors: read.errors },
      };
    try {
      sessions.answer(ownerOf(spaceId), answer.session.record.id, outputId, read.answer);
    } catch (error) {
      if (errorCode(error) === 'QUESTION_CLOSED') return closed;
      throw error;
    }
    const member = spaces.listMembers(spaceId).find((one) => one.identityId === identityId);
    answer.questions.close(outputId, member);
    onChange(spaceId, ['messages', 'cards', 'status']);
    return { status: 202, body: { outputId, code: 'SUBMISSION_ACCEPTED', state: 'ANSWERED' } };
  }

  /** Ends the session of a deleted space, and deletes it with everything that it has stored. */
  async deleteSession(spaceId: string): Promise<void> {
    const { sessions } = this.#options;
    await Promise.all(sessions.list(ownerOf(spaceId)).map((session) => sessions.delete(session)));
  }

  /** The answers that are being written go on with the next start. */
  close(): void {
    this.#closing.abort();
  }

  /** Stores an empty answer to the waiting messages, and returns its id. Returns undefined if none waits. */
  #begin(spaceId: string): string | undefined {
    const { store, spaces } = this.#options;
    const members = new Set(spaces.listMembers(spaceId).map(({ identityId }) => identityId));
    const waiting = store.listFor(spaceId).filter(({ message, authorId }) => {
      // The assistant does not work for somebody who has left.
      if (!members.has(authorId)) store.assign(message.messageId, null);
      return members.has(authorId);
    });
    const assistant = spaces.findAssistant(spaceId);
    let length = 0;
    const taken = waiting.filter(({ message }, index) => {
      length += message.text.length;
      return index === 0 || length <= maxPromptLength;
    });
    const last = taken.at(-1)?.message;
    if (!last || !assistant) return undefined;
    const id = randomUUID();
    const isInThread = last.threadId !== null;
    const message: StoredMessage = {
      messageId: id,
      conversationId: last.conversationId,
      spaceId,
      replyTo: isInThread ? last.messageId : null,
      threadId: last.threadId,
      sender: { kind: 'assistant', id: assistant.id, name: assistant.name },
      contentType: 'text/agent',
      text: '',
      messageStatus: 'streaming',
      files: [],
      visibility: 'active',
      reactions: [],
      createdAt: new Date().toISOString(),
    };
    store.write(() => {
      store.add(message);
      store.setAnswer(spaceId, id);
      for (const { message: read } of taken) store.assign(read.messageId, id);
    });
    return id;
  }

  /** Returns the last of those who are still members among the authors that the answer is for. */
  #findActor(spaceId: string, answerId: string): string | undefined {
    const { store, spaces } = this.#options;
    const members = new Set(spaces.listMembers(spaceId).map(({ identityId }) => identityId));
    const authors = store.listFor(spaceId, answerId).map(({ authorId }) => authorId);
    return authors.findLast((authorId) => members.has(authorId));
  }

  async #run(answer: Answer): Promise<void> {
    const { spaceId } = answer;
    let ending: Ending;
    try {
      ending = await this.#work(answer);
    } catch (error) {
      ending = { outcome: 'failed', error };
      // Nobody would learn what the assistant does from here on.
      await this.#cancel(answer);
    }
    // The space is gone, or the next process goes on.
    const isLeft = this.#closing.signal.aborted || answer.session?.deleted.aborted;
    try {
      if (!isLeft) await this.#finish(answer, ending);
      this.#answers.delete(spaceId);
      if (!isLeft) this.start(spaceId);
    } catch (error) {
      // The disk may be full. The next message tries again.
      this.#answers.delete(spaceId);
      console.error('Local services: Failed to store the answer of an assistant.', error);
    }
  }

  /** Resolves when the session does not work on the answer any more. */
  async #cancel({ session }: Answer): Promise<void> {
    if (!session || session.deleted.aborted || this.#closing.signal.aborted) return;
    const { id, identityId } = session.record;
    try {
      await this.#options.sessions.cancel(identityId, id);
    } catch (error) {
      console.error('Local services: Failed to stop the assistant of a space.', error);
    }
  }

  /** Resolves with the end of the turn. */
  async #work(answer: Answer): Promise<Ending> {
    const { spaceId } = answer;
    const { store, onChange } = this.#options;
    const session = this.#prompt(answer);
    const { log, turn, deleted } = session;
    const position = turn.prompts.get(answer.id)!;
    answer.session = session;
    const content = new AnswerContent(log, position);
    answer.content = content;
    const signal = AbortSignal.any([deleted, this.#closing.signal]);
    for await (const lines of log.follow(position, signal)) {
      const scopes = new Set(['messages']);
      let ending: Ending | undefined;
      store.write(() => {
        for (const line of lines) {
          const event = JSON.parse(line) as SessionEvent;
          if (event.method === undefined && event.id === answer.id) ending = readEnding(event);
          else if (answer.questions.note(event)) scopes.add('cards').add('status');
        }
        store.touch(spaceId, answer.id);
      });
      content.update();
      if (ending) return ending;
      onChange(spaceId, Array.from(scopes));
      await delay(updateIntervalMs, signal);
    }
    throw signal.reason;
  }

  /** Gives the members' messages to the session. A repeat after a restart has no further effect. */
  #prompt({ id, spaceId, actorId }: Answer): Session {
    const { sessions, store, files, findUserTitle } = this.#options;
    const owner = ownerOf(spaceId);
    const [known] = sessions.list(owner);
    if (known?.turn.prompts.has(id)) return known;
    // Without an actor, the turn would use the model of whoever wrote before.
    if (actorId === undefined) throw new Error('Everybody who has asked has left the space');
    const messages = store.listFor(spaceId, id).map(({ message }) => message);
    const paths = files.listPaths(spaceId);
    const text = createTurnPrompt(messages, {
      pathOf: (entryId) => paths.get(entryId),
      findMessage: (messageId) => store.find(spaceId, messageId),
      userTitle: findUserTitle(spaceId),
    });
    const context = findLostContext(store, spaceId);
    const prompt = [{ type: 'text' as const, text: `${context ?? ''}${text}` }];
    if (!known) {
      const { session_id: sessionId } = sessions.create(
        owner,
        id,
        { prompt, name: spaceId },
        { actorId },
      );
      return sessions.require(owner, sessionId);
    }
    if (known.lastSeqId > maxLogEvents && known.turn.turnId === undefined) known.clearLog();
    const isNewConversation = context !== undefined;
    sessions.prompt(owner, known.record.id, id, prompt, { actorId, isNewConversation });
    return known;
  }

  async #finish(answer: Answer, { outcome, error }: Ending): Promise<void> {
    const { store, files, onChange } = this.#options;
    const { id, spaceId, session, content, questions } = answer;
    // The owner may have deleted the space.
    if (!store.find(spaceId, id)) return;
    const made = session && (await this.#publish(spaceId, session));
    store.write(() => {
      const message = store.find(spaceId, id);
      if (!message) return;
      questions.closeAll();
      const failure = error === undefined ? [] : [describeFailure(id, error)];
      store.update({
        ...message,
        text: content?.text ?? '',
        structuredContent: encodeLines([...(content?.lines ?? []), ...failure]),
        messageStatus: 'final',
        outcome,
        files: made ?? [],
      });
      store.setAnswer(spaceId, null);
    });
    onChange(spaceId, ['messages', 'cards', 'status']);
    if (session && made?.length) await files.forgetResults(session.record);
  }

  /** The members need the answer even if its files cannot be stored. The next turn tries again. */
  async #publish(spaceId: string, session: Session): Promise<MessageFile[]> {
    try {
      return await this.#options.files.publishResults(spaceId, session.record);
    } catch (error) {
      console.error('Local services: Failed to store the files of an assistant.', error);
      return [];
    }
  }
}

function readEnding({ result, error }: SessionEvent): Ending {
  if (error) return { outcome: 'failed' };
  const isStopped = isRecord(result) && result.stopReason === 'cancelled';
  return { outcome: isStopped ? 'stopped' : 'completed' };
}

/** Returns a line that describes a failure as the log of a session does. */
function describeFailure(answerId: string, error: unknown): string {
  const now = new Date().toISOString();
  const event = {
    jsonrpc: '2.0',
    id: answerId,
    error: { code: -32603, message: errorMessage(error), data: { code: errorCode(error) } },
    _meta: { event_id: randomUUID(), seq_id: 1, turn_id: answerId, created_at: now },
  };
  return JSON.stringify({ event });
}

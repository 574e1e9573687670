import { SESSION_METHOD, type SessionEvent } from '#shared/cloud-sessions/protocol.ts';
import { isRecord } from '#shared/json.ts';
import { type ConversationStore, toRemoved } from './conversation-store.ts';
import { MemberQuestion } from './member-question.ts';

/** The questions of a running turn. Each has a message of its own, which disappears when somebody has answered. */
export class OpenQuestions {
  readonly #store: ConversationStore;
  readonly #spaceId: string;
  readonly #answerId: string;
  readonly #questions = new Map<string, MemberQuestion>();

  constructor(store: ConversationStore, spaceId: string, answerId: string) {
    this.#store = store;
    this.#spaceId = spaceId;
    this.#answerId = answerId;
  }

  get isEmpty(): boolean {
    return this.#questions.size === 0;
  }

  find(outputId: string): MemberQuestion | undefined {
    return this.#questions.get(outputId);
  }

  /** Follows the log of the turn. Returns whether the event has opened or closed a question. */
  note({ id, method, params }: SessionEvent): boolean {
    if (method === SESSION_METHOD.ask) {
      this.#open(new MemberQuestion(String(id), params));
      return true;
    }
    const update = method === SESSION_METHOD.update ? params?.update : undefined;
    const meta = isRecord(update) && isRecord(update._meta) ? update._meta.dovri : undefined;
    const closedId = isRecord(meta) ? meta.confirmationId : undefined;
    if (typeof closedId !== 'string') return false;
    this.close(closedId);
    return true;
  }

  /** `member` has answered the question. Without one, it was withdrawn. */
  close(outputId: string, member?: { id: string; name: string }): void {
    this.#questions.delete(outputId);
    const message = this.#store.find(this.#spaceId, outputId);
    if (message?.visibility !== 'active') return;
    const answeredBy = member && { kind: 'member' as const, id: member.id, name: member.name };
    this.#store.update({ ...toRemoved(message), answeredBy });
  }

  closeAll(): void {
    for (const outputId of Array.from(this.#questions.keys())) this.close(outputId);
  }

  #open(question: MemberQuestion): void {
    const { outputId: messageId, text, structured: structuredContent } = question;
    this.#questions.set(messageId, question);
    const answer = this.#store.find(this.#spaceId, this.#answerId);
    // After a restart, the log is read again.
    if (!answer || this.#store.hasMessage(messageId)) return;
    const createdAt = new Date().toISOString();
    const card = { messageId, text, structuredContent, createdAt, messageStatus: 'final' } as const;
    this.#store.add({ ...answer, ...card });
  }
}

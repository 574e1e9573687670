import { randomUUID } from 'node:crypto';
import { delay } from '#shared/async/abort.ts';
import type { Actor, ActorDeps } from './actor.ts';
import { findFaults } from './ledger.ts';
import type { Engine } from './script.ts';
import { type StoredData, textOf } from './stored-data.ts';

interface Deps extends ActorDeps {
  name: string;
  engine: Engine;
  /** Steers messages into the running turn, where they may overtake queued ones. */
  isImpatient: boolean;
}

interface SentMessage {
  id: string;
  /** True once the application has acknowledged the message. */
  isAccepted: boolean;
  /** A message sent while the queue is paused runs before the queued ones. */
  mayOvertake: boolean;
}

/** How many milliseconds of an answer a crash may lose. Answers are stored once a second. */
const writeDelay = 3000;
const longestQueue = 4;

/** Tracks what a simulated user has sent and seen in one conversation. */
export class Conversation implements Actor {
  readonly #deps: Deps;
  readonly #sent: SentMessage[] = [];
  #seen: { at: number; messageId: string; text: string }[] = [];
  #checkCount = 0;
  #ids: { chatId: string; subChatId: string } | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  begin = (): Promise<void> => this.send(0);

  /** Sends messages and reads the answers until the signal fires. */
  async use(signal: AbortSignal): Promise<void> {
    const { random } = this.#deps;
    while (!signal.aborted) {
      const waiting = await this.resume();
      if (waiting < longestQueue && random.next() < 0.3) await this.send(waiting);
      await this.read();
      await delay(random.between(20, 200));
    }
  }

  /** Resumes a paused queue and returns the number of queued messages. */
  async resume(): Promise<number> {
    const { rpc } = this.#deps.device;
    if (!this.#ids || !this.#sent[0]?.isAccepted) return 0;
    const { subChatId } = this.#ids;
    const { items, paused } = await rpc.agent.getQueueState.query({ subChatId });
    const isIdle = !(await rpc.agent.getRunningTaskIds.query()).includes(subChatId);
    if (paused || (isIdle && items.length > 0)) await rpc.agent.resumeQueue.mutate({ subChatId });
    return items.length;
  }

  /** Queues one more message, or resends the last one if it was never acknowledged. */
  async send(waiting: number): Promise<void> {
    const { device, script, name, engine, isImpatient } = this.#deps;
    this.#ids ??= await device.rpc.chats.getOrCreateSessionDraft.mutate({ forceNew: true });
    const { chatId, subChatId } = this.#ids;
    let message = this.#sent.at(-1);
    if (!message || message.isAccepted) {
      message = { id: randomUUID(), isAccepted: false, mayOvertake: true };
      this.#sent.push(message);
      await device.control('answers', script.writeTurn(engine));
    }
    const userMessageId = message.id;
    const prompt = `${name}, message ${this.#sent.length}`;
    const input = { chatId, subChatId, userMessageId, prompt, cwd: '', mode: 'agent' as const };
    if (this.#sent.length > 1) {
      const { queued } = await device.rpc.agent.submitMessage.mutate(input);
      message.mayOvertake = !queued && waiting > 0;
    } else {
      const target = { subChatId, userMessageId };
      const { state } = await device.rpc.chats.getSessionDraftFirstTurn.query(target);
      if (state === 'not_started') await device.rpc.chats.submitSessionDraftFirstTurn.mutate(input);
    }
    message.isAccepted = true;
    if (isImpatient) await device.rpc.agent.setFollowUpMode.mutate({ subChatId, mode: 'steer' });
  }

  async read(): Promise<void> {
    if (!this.#ids || !this.#sent[0]?.isAccepted) return;
    const { subChatId } = this.#ids;
    const checkCount = this.#checkCount;
    const snapshot = await this.#deps.device.rpc.agent.getSnapshot.query({ subChatId });
    // The application may have ended, and its data been checked, before its last reply was taken from the socket.
    if (!snapshot || checkCount !== this.#checkCount) return;
    const { assistantMessageId: messageId, parts, currentTextAcc } = snapshot;
    this.#seen.push({ at: Date.now(), messageId, text: textOf(parts) + currentTextAcc });
  }

  /** Resumes paused work and returns whether nothing is queued or running. */
  async isDone(): Promise<boolean> {
    if (!this.#ids) return true;
    const waiting = await this.resume();
    if (!this.#sent.at(-1)?.isAccepted) await this.send(waiting);
    if (waiting > 0) return false;
    const running = await this.#deps.device.rpc.agent.getRunningTaskIds.query();
    return !running.includes(this.#ids.subChatId);
  }

  /** The user is told when an answer could not be stored. */
  noteFullDisk(since: number): void {
    this.#seen = this.#seen.filter(({ at }) => at < since - writeDelay);
  }

  describe(): string {
    return `${this.#deps.name} sent ${this.#sent.length}`;
  }

  /** Throws when a message is lost, duplicated or out of order. */
  check({ conversations }: StoredData, endedAt: number): void {
    this.#checkCount += 1;
    const { name, isImpatient } = this.#deps;
    const stored = conversations.get(this.#ids?.subChatId ?? '');
    const found = [...(stored?.history ?? []), ...(stored?.queue ?? [])];
    const last = this.#sent.at(-1);
    if (last && !last.isAccepted && found.includes(last.id)) last.isAccepted = true;
    const expected = this.#sent.filter(({ isAccepted }) => isAccepted).map(({ id }) => id);
    const late = this.#sent.filter(({ mayOvertake }) => mayOvertake).map(({ id }) => id);
    const inOrder = (ids: string[]): string =>
      [...ids.toSorted(), ...(isImpatient ? [] : ids.filter((id) => !late.includes(id)))].join();
    if (inOrder(found) !== inOrder(expected)) {
      const describeMessage = (id: string): string =>
        `message ${this.#sent.findIndex((message) => message.id === id) + 1 || id}`;
      const texts = found.map(describeMessage);
      const faults = findFaults(expected.map(describeMessage), texts).join(', ');
      throw new Error(`${name}: ${faults || `the order is ${texts.join(', ')}`}`);
    }
    for (const { at, messageId, text } of this.#seen.splice(0)) {
      if (at > endedAt - writeDelay) continue;
      const answer = stored?.answers.find(({ id }) => id === messageId);
      if (!answer?.text.startsWith(text)) {
        throw new Error(
          `${name} has lost words that were read ${endedAt - at} ms before\n${text}\n${answer?.text}`,
        );
      }
    }
  }
}

import { SlackStandIn } from '#main/lib/im-channels/slack/test/slack-stand-in.ts';
import { accountKeyOf } from '#main/lib/im-channels/framework/pairing/own-accounts.ts';
import { delay } from '#shared/async/abort.ts';
import type { Actor, ActorDeps } from './actor.ts';
import { SlackReplies } from './slack-replies.ts';
import type { StoredData } from './stored-data.ts';

const mostWaiting = 3;

/** Ann writes to the agent directly and Bob in a thread. A stand-in on this machine takes Slack's place. */
export class SlackUser implements Actor {
  readonly #deps: ActorDeps;
  readonly #replies = new SlackReplies();
  #slack!: SlackStandIn;
  #thread: string | undefined;

  constructor(deps: ActorDeps) {
    this.#deps = deps;
  }

  async prepare(): Promise<void> {
    this.#slack = await SlackStandIn.start();
    Object.assign(this.#deps.device.variables, { NUVIKWORK_SLACK_ORIGIN: this.#slack.origin });
  }

  async begin(): Promise<void> {
    const { botToken, appToken } = this.#slack;
    const { channels, channelPairing } = this.#deps.device.rpc;
    const settings = { enabled: true, accessPolicy: 'open', botToken, appToken } as const;
    await channels.saveSlackConfig.mutate(settings);
    // For others, the agent would ask before it uses a connector.
    for (const name of ['ann', 'bob']) {
      const bindingKey = accountKeyOf({ id: await this.#slack.userId(name) });
      await channelPairing.setOwnAccount.mutate({ channelId: 'slack', bindingKey, isOwn: true });
    }
    await this.#say();
  }

  async use(signal: AbortSignal): Promise<void> {
    while (!signal.aborted) {
      if ((await this.#countWaiting()) < mostWaiting) await this.#say();
      await delay(this.#deps.random.between(500, 3000));
      this.#replies.read(this.#slack.shown());
    }
  }

  /** Each message needs an answer, or a notice that the answer was cut off. */
  async isDone(): Promise<boolean> {
    return (await this.#countWaiting()) === 0 && this.#countReplies() >= this.#replies.count;
  }

  check({ requests, conversations }: StoredData, endedAt: number): void {
    const found = requests.filter((text) => / asks for \d+$/.test(text));
    if (new Set(found).size < found.length) {
      throw new Error(`A message from Slack was taken twice: ${found.join(', ')}`);
    }
    const acknowledged = new Set(this.#slack.events.acknowledged).size;
    if (found.length < acknowledged) {
      throw new Error(
        `Of ${acknowledged} acknowledged messages from Slack, ${found.length} are there`,
      );
    }
    const answers = [...conversations.values()].flatMap((conversation) => conversation.answers);
    this.#replies.check(this.#slack.shown(), answers, endedAt);
  }

  noteFullDisk(since: number): void {
    this.#replies.noteUnstored(this.#slack.shown(), since);
  }

  checkResult({ conversations }: StoredData): void {
    const answers = [...conversations.values()].flatMap((conversation) => conversation.answers);
    this.#replies.checkAll(this.#slack.shown(), answers);
  }

  describe(): string {
    return `${this.#replies.count} messages from Slack with ${this.#countReplies()} replies`;
  }

  disconnect(): void {
    this.#slack.cut();
  }

  async dispose(): Promise<void> {
    await this.#slack?.close();
  }

  async #say(): Promise<void> {
    const { device, random, script } = this.#deps;
    await device.control('answers', script.writeTurn());
    const number = this.#replies.count + 1;
    if (random.next() < 0.5) {
      const text = `Ann asks for ${number}`;
      this.#replies.add({ text, place: 'direct' });
      await this.#slack.say('ann', text);
      return;
    }
    const text = `Bob asks for ${number}`;
    const channel = 'general';
    if (this.#thread) {
      this.#replies.add({ text, place: this.#thread });
      await this.#slack.say('bob', text, { channel, thread: this.#thread });
    } else {
      this.#thread = await this.#slack.say('bob', text, { channel, mention: true });
      this.#replies.add({ text, place: this.#thread });
    }
  }

  #countReplies(): number {
    const { answered, notices } = this.#replies.read(this.#slack.shown());
    return answered.length + notices.length;
  }

  /** Returns how many messages wait or are being answered. */
  async #countWaiting(): Promise<number> {
    const { agent, chats } = this.#deps.device.rpc;
    const running = await agent.getRunningTaskIds.query();
    let count = 0;
    for (const { chatId } of await chats.listImChannelSidebar.query({})) {
      const chat = await chats.get.query({ id: chatId });
      for (const { id: subChatId } of chat?.subChats ?? []) {
        const { items } = await agent.getQueueState.query({ subChatId });
        // A message that could not start stays in the window's queue, and the sender is told.
        count += items.filter(({ state }) => state !== 'start_failed').length;
        if (running.includes(subChatId)) count += 1;
      }
    }
    return count;
  }
}

import { SlackStandIn } from '#main/lib/im-channels/slack/test/slack-stand-in.ts';
import { delay } from '#shared/async/abort.ts';
import type { Actor, ActorDeps } from './actor.ts';
import type { StoredData } from './stored-data.ts';

const mostWaiting = 3;

/** Writes to the agent from Slack. A stand-in on this machine takes Slack's place. */
export class SlackUser implements Actor {
  readonly #deps: ActorDeps;
  #slack!: SlackStandIn;
  #said = 0;

  constructor(deps: ActorDeps) {
    this.#deps = deps;
  }

  async prepare(): Promise<void> {
    this.#slack = await SlackStandIn.start();
    Object.assign(this.#deps.device.variables, { NUVIKWORK_SLACK_ORIGIN: this.#slack.origin });
  }

  async begin(): Promise<void> {
    const { botToken, appToken } = this.#slack;
    const { channels } = this.#deps.device.rpc;
    const settings = { enabled: true, accessPolicy: 'open', botToken, appToken } as const;
    await channels.saveSlackConfig.mutate(settings);
    await this.#say();
  }

  async use(signal: AbortSignal): Promise<void> {
    while (!signal.aborted) {
      if ((await this.#countWaiting()) < mostWaiting) await this.#say();
      await delay(this.#deps.random.between(500, 3000));
    }
  }

  /** Each message needs an answer, or a notice that the answer was cut off. */
  async isDone(): Promise<boolean> {
    return (await this.#countWaiting()) === 0 && this.#countReplies() >= this.#said;
  }

  check({ requests }: StoredData): void {
    const found = requests.filter((text) => text.startsWith('Ann asks'));
    if (new Set(found).size < found.length) {
      throw new Error(`A message from Slack was taken twice: ${found.join(', ')}`);
    }
    const acknowledged = new Set(this.#slack.events.acknowledged).size;
    if (found.length < acknowledged) {
      throw new Error(
        `Of ${acknowledged} acknowledged messages from Slack, ${found.length} are there`,
      );
    }
    const words = this.#slack.shown().flatMap(({ text }) => text.match(/\[\d+:end\]/g) ?? []);
    const doubled = words.find((word, index) => words.indexOf(word) !== index);
    if (doubled) throw new Error(`Slack shows the answer with ${doubled} twice`);
  }

  describe(): string {
    return `${this.#said} messages from Slack with ${this.#countReplies()} replies`;
  }

  disconnect(): void {
    this.#slack.cut();
  }

  async dispose(): Promise<void> {
    await this.#slack?.close();
  }

  async #say(): Promise<void> {
    const { device, script } = this.#deps;
    await device.control('answers', script.writeTurn());
    await this.#slack.say('ann', `Ann asks for ${++this.#said}`);
  }

  #countReplies(): number {
    return this.#slack.shown().filter(({ text }) => !isUnfinished(text)).length;
  }

  /** Returns how many messages wait or are being answered. */
  async #countWaiting(): Promise<number> {
    const { agent, chats } = this.#deps.device.rpc;
    const [row] = await chats.listImChannelSidebar.query({});
    const chat = row && (await chats.get.query({ id: row.chatId }));
    const subChatId = chat?.subChats[0]?.id;
    if (!subChatId) return this.#said;
    const { items } = await agent.getQueueState.query({ subChatId });
    // A message that could not start stays in the window's queue, and the sender is told.
    const waiting = items.filter(({ state }) => state !== 'start_failed');
    const running = await agent.getRunningTaskIds.query();
    return waiting.length + Number(running.includes(subChatId));
  }
}

/** Returns whether this only says that a message waits, or breaks off within a scripted answer. */
function isUnfinished(text: string): boolean {
  return text.startsWith('Your message is waiting') || /^\[\d+:0\](?!.*:end\])/s.test(text);
}

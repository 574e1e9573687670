import { phoneAddress, TestPhone } from '#services/local-backend/phone/test-phone.ts';
import { delay } from '#shared/async/abort.ts';
import type { Actor, ActorDeps } from './actor.ts';
import { findFaults } from './ledger.ts';
import type { StoredData } from './stored-data.ts';

const mostTasks = 3;

/** Writes to the agent from a phone. A message that got no answer is sent again, as the phone's page does. */
export class Phone implements Actor {
  readonly #deps: ActorDeps;
  #phone!: TestPhone;
  #computer = '';
  readonly #tasks: string[] = [];
  readonly #accepted: string[] = [];
  /** The message that the phone sends again until it is accepted, and the task that it goes to. */
  #unconfirmed: { text: string; task: string | undefined } | undefined;

  constructor(deps: ActorDeps) {
    this.#deps = deps;
  }

  async begin(): Promise<void> {
    const { phone } = this.#deps.device.rpc;
    await phone.setEnabled.mutate(true);
    await phone.setAddress.mutate(phoneAddress);
    const { access, ownDeviceId } = await phone.getAccess.query();
    this.#computer = ownDeviceId ?? '';
    this.#phone = new TestPhone(access!.localAddress);
    const { id, link } = await phone.startPairing.mutate();
    await this.#phone.post('/api/pair', { code: link.split('#')[1] });
    await phone.decidePairing.mutate({ id, isAllowed: true });
  }

  async use(signal: AbortSignal): Promise<void> {
    while (!signal.aborted) {
      await this.#write();
      await delay(this.#deps.random.between(300, 3000));
    }
  }

  async isDone(): Promise<boolean> {
    if (this.#unconfirmed) await this.#write();
    return this.#unconfirmed === undefined;
  }

  check({ requests }: StoredData): void {
    const found = requests.filter((text) => /^The phone asks for \d+$/.test(text));
    // It may have arrived although the phone has not heard of it.
    const doubtful = found.filter((text) => text === this.#unconfirmed?.text).slice(0, 1);
    const faults = findFaults([...this.#accepted, ...doubtful], found);
    if (faults.length > 0) throw new Error(`Messages of the phone: ${faults.join(', ')}`);
  }

  describe(): string {
    return `${this.#accepted.length} messages of a phone`;
  }

  async #write(): Promise<void> {
    const { device, random, script } = this.#deps;
    if (!this.#unconfirmed) {
      await device.control('answers', script.writeTurn());
      this.#unconfirmed = {
        text: `The phone asks for ${this.#accepted.length + 1}`,
        task: this.#tasks.length < mostTasks ? undefined : random.pick(this.#tasks),
      };
    }
    const { text, task } = this.#unconfirmed;
    if (task === undefined) {
      const started = await this.#phone.start(this.#computer, text);
      if (started === undefined) return;
      this.#tasks.push(started);
    } else {
      // After a crash, the messages that waited stay back until the user wants them to be sent.
      const resume = { method: 'session/queue_resume', params: { sessionId: task } };
      await this.#phone.post('/api/messages', { id: `resume before ${text}`, ...resume });
      if ((await this.#phone.send(task, text)) !== 200) return;
    }
    this.#accepted.push(text);
    this.#unconfirmed = undefined;
  }
}

import { delay } from '#shared/async/abort.ts';
import { errorMessage } from '#shared/errors.ts';
import type { Actor, ActorDeps } from './actor.ts';
import { Ledger } from './ledger.ts';
import type { StoredData } from './stored-data.ts';

const mostOpen = 3;

/** Plans tasks that run once, within the next seconds. */
export class Schedules implements Actor {
  readonly #deps: ActorDeps;
  readonly #tasks = new Ledger();
  #planned = 0;

  constructor(deps: ActorDeps) {
    this.#deps = deps;
  }

  begin = (): Promise<void> => this.#plan();

  async use(signal: AbortSignal): Promise<void> {
    while (!signal.aborted) {
      if ((await this.#countOpen()) < mostOpen) await this.#plan();
      await delay(this.#deps.random.between(500, 3000));
    }
  }

  isDone = async (): Promise<boolean> => (await this.#countOpen()) === 0;

  check({ tasks, requests }: StoredData): void {
    this.#tasks.settle(
      'Scheduled tasks',
      tasks.map(({ name }) => name),
    );
    for (const { name, nextRunAt, runs } of tasks) {
      const asked = requests.filter((text) => text === messageOf(name)).length;
      // Its time may have come just before the end.
      const isOpen = nextRunAt !== null && runs.length === 0;
      if (asked > 1 || (runs.length !== 1 && !isOpen)) {
        throw new Error(`${name} has the runs "${runs.join()}" and was asked ${asked} times`);
      }
    }
  }

  describe(): string {
    return `${this.#planned} scheduled tasks`;
  }

  async #countOpen(): Promise<number> {
    const tasks = await this.#deps.device.rpc.cron.list.query();
    return tasks.filter(({ activeRun, nextRunAt }) => activeRun || nextRunAt !== null).length;
  }

  async #plan(): Promise<void> {
    const { device, random, script } = this.#deps;
    const name = `Errand ${++this.#planned}`;
    await device.control('answers', script.writeTurn());
    const at = new Date(Date.now() + random.between(2000, 6000)).toJSON();
    const payload = { message: messageOf(name) };
    const planning = this.#tasks.replace([], [name], () =>
      device.rpc.cron.create.mutate({ name, schedule: { kind: 'at', at }, payload }),
    );
    await planning.catch((error: unknown) => {
      // On a busy computer, the time can pass before the application hears of it.
      if (errorMessage(error) !== 'CRON_SCHEDULE_INVALID') throw error;
    });
  }
}

function messageOf(name: string): string {
  return `${name}, please`;
}

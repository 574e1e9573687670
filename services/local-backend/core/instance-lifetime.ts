import { once } from 'node:events';
import type { ServerResponse } from 'node:http';
import * as z from 'zod';
import { delay } from '#shared/async/abort.ts';
import { parseJson } from '#shared/json.ts';
import { type Call, json, type Reply, type Route } from './call.ts';

/** Where a new instance asks the running one for its port. `scripts/setup.mjs` asks too, before it installs an update. */
export const handOverPath = '/instance/hand-over';

export const handOverAnswerSchema = z.object({
  /** False if the running instance stays. The response then lasts as long as the instance. */
  leaves: z.boolean(),
});

const standbyCheckMs = 60_000;

interface Work {
  /** Returns promises that resolve when the running tasks and answers end. */
  listTurns: () => readonly Promise<void>[];
  /** Returns whether schedules are active or phones have access. */
  isOnStandby: () => boolean;
}

/**
 * Decides how long a process without its parent goes on: while tasks run, while schedules are active or phones have
 * access, and while another instance of the same build waits for its port, because that one's application uses it. An
 * instance of another build waits only for the tasks, so that an update never interrupts them and is complete soon after.
 */
export class InstanceLifetime {
  /** Names the build that this instance runs. */
  readonly #build: string;
  readonly #waiting = new Set<ServerResponse>();
  /** The waiting instances of other builds. */
  readonly #successors = new Set<ServerResponse>();
  readonly #left = new AbortController();
  #work: Work | undefined;

  constructor(build: string) {
    this.#build = build;
  }

  get route(): Route {
    return { method: 'POST', path: handOverPath, handle: (call) => this.#answer(call) };
  }

  /** Call it when the parent has ended. Resolves when this process has to end too. */
  async finish(work: Work): Promise<void> {
    this.#work = work;
    const left = once(this.#left.signal, 'abort');
    await Promise.race([left, this.#whenNotNeeded(work)]);
  }

  #answer({ body, response }: Call): Reply | undefined {
    const { build } = z.object({ build: z.string() }).parse(parseJson(body.toString()));
    // Without a build, somebody is about to replace the files that this instance runs. Its tasks can continue later.
    // Schedules and phones go on in the new instance.
    if (this.#work && (build === '' || this.#work.listTurns().length === 0)) {
      response.once('finish', () => this.#left.abort());
      return json({ leaves: true });
    }
    const waiting = build === this.#build ? this.#waiting : this.#successors;
    waiting.add(response);
    response.once('close', () => waiting.delete(response));
    response.writeHead(200).write(JSON.stringify({ leaves: false }));
    return undefined;
  }

  async #whenNotNeeded({ listTurns, isOnStandby }: Work): Promise<void> {
    for (;;) {
      const waiting = Array.from(this.#waiting, (response) => once(response, 'close'));
      const needs = [...listTurns(), ...waiting];
      if (needs.length > 0) await Promise.all(needs);
      else if (this.#successors.size > 0) return;
      else if (isOnStandby()) await delay(standbyCheckMs);
      else return;
    }
  }
}

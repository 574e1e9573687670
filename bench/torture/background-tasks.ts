import { randomUUID } from 'node:crypto';
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { delay } from '#shared/async/abort.ts';
import { SESSION_METHOD, type SessionEvent } from '#shared/cloud-sessions/protocol.ts';
import type { Actor, ActorDeps } from './actor.ts';

const mostOpen = 2;

interface Errand {
  /** Also the id of its turn. A repeated request with the same one begins nothing more. */
  attemptId: string;
  text: string;
  isAccepted: boolean;
}

/** Starts tasks that run in the background, in the local services. Each writes one line. */
export class BackgroundTasks implements Actor {
  readonly #deps: ActorDeps;
  readonly #errands: Errand[] = [];

  constructor(deps: ActorDeps) {
    this.#deps = deps;
  }

  begin = (): Promise<void> => this.#start();

  async use(signal: AbortSignal): Promise<void> {
    while (!signal.aborted) {
      if (this.#countOpen() < mostOpen) await this.#start();
      await delay(this.#deps.random.between(200, 2000));
    }
  }

  async isDone(): Promise<boolean> {
    if (this.#errands.at(-1)?.isAccepted === false) await this.#start();
    return this.#countOpen() === 0;
  }

  /** The services go on while the application is closed, so a task may have come further than the user has seen. */
  check(): void {
    const events = this.#readEvents();
    const begun = events
      .filter(({ method }) => method === SESSION_METHOD.prompt)
      .map(({ id }) => String(id));
    if (new Set(begun).size < begun.length) {
      throw new Error(`A background task has begun twice: ${begun.join(' ')}`);
    }
    const lost = this.#errands.filter(
      ({ attemptId, isAccepted }) => isAccepted && !begun.includes(attemptId),
    );
    if (lost.length > 0) throw new Error(`${lost.length} background tasks are lost`);
    const lines = this.#listFolders('tasks').flatMap((folder) => {
      const file = path.join(folder, 'work/done.txt');
      // A full disk leaves an empty file.
      return existsSync(file) ? readFileSync(file, 'utf8').split('\n').filter(Boolean) : [];
    });
    if (new Set(lines).size < lines.length) {
      throw new Error(`A background task has run a command twice: ${lines.join(' ')}`);
    }
  }

  describe(): string {
    return `${this.#errands.length} background tasks`;
  }

  /** Starts one more task, or sends the last one again if nobody has confirmed it. */
  async #start(): Promise<void> {
    const { cloudTasks } = this.#deps.device.rpc;
    let errand = this.#errands.at(-1);
    if (!errand || errand.isAccepted) {
      const id = randomUUID();
      const text = `run sleep 0.${this.#deps.random.between(1, 9)}; echo ${id} >> done.txt`;
      errand = { attemptId: id, text, isAccepted: false };
      this.#errands.push(errand);
    }
    const { attemptId, text } = errand;
    const { scope } = await cloudTasks.cloudCapabilities.query();
    if (!scope) return;
    const { delivery } = await cloudTasks.createTask.mutate({
      scope,
      attemptId,
      draftId: attemptId,
      draftRevision: 0,
      text,
      attachmentIds: [],
      connectorIds: [],
      skillIds: [],
    });
    errand.isAccepted = delivery.state === 'accepted';
  }

  /** An interrupted task has ended too. */
  #countOpen(): number {
    const events = this.#readEvents();
    const ended = events.filter(({ method }) => method === undefined).map(({ id }) => String(id));
    return this.#errands.filter(
      ({ attemptId, isAccepted }) => isAccepted && !ended.includes(attemptId),
    ).length;
  }

  #readEvents(): SessionEvent[] {
    return this.#listFolders('sessions').flatMap((folder) => {
      const file = path.join(folder, 'events.jsonl');
      if (!existsSync(file)) return [];
      // The services may be writing the last line.
      const lines = readFileSync(file, 'utf8').split('\n').slice(0, -1);
      return lines.map((line) => JSON.parse(line) as SessionEvent);
    });
  }

  #listFolders(name: string): string[] {
    const parent = path.join(this.#deps.device.servicesFolder, name);
    return existsSync(parent) ? readdirSync(parent).map((id) => path.join(parent, id)) : [];
  }
}

import { mkdirSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import path from 'node:path';
import { buffer } from 'node:stream/consumers';
import { delay } from '#shared/async/abort.ts';
import type { FeedbackDeliveryItem } from '#shared/diagnostics/feedback.ts';
import type { Actor, ActorDeps } from './actor.ts';

const mostOpen = 3;

/** Sends feedback, which a server on this machine receives. */
export class Feedback implements Actor {
  readonly #deps: ActorDeps;
  /** The texts that the application has accepted. */
  readonly #accepted: string[] = [];
  readonly #arrivals: { key: unknown; text: string }[] = [];
  readonly #server = createServer((request, response) => {
    buffer(request).then(
      (body) => {
        const [text = ''] = /Complaint \d+\./.exec(body.toString('latin1')) ?? [];
        this.#arrivals.push({ key: request.headers['idempotency-key'], text });
        response.writeHead(201).end();
      },
      () => response.destroy(),
    );
  });
  #written = 0;

  constructor(deps: ActorDeps) {
    this.#deps = deps;
  }

  async prepare(): Promise<void> {
    await new Promise<void>((resolve) => this.#server.listen(0, '127.0.0.1', resolve));
    const settings = path.join(this.#deps.device.home, '.zevudazevud');
    const { port } = this.#server.address() as AddressInfo;
    mkdirSync(settings, { recursive: true });
    const address = `NUVIKWORK_FEEDBACK_URL=http://127.0.0.1:${port}/feedback\n`;
    writeFileSync(path.join(settings, '.env'), address, { flag: 'a' });
  }

  begin = (): Promise<void> => this.#send();

  async use(signal: AbortSignal): Promise<void> {
    while (!signal.aborted) {
      if ((await this.#listOpen()).length < mostOpen) await this.#send();
      await delay(this.#deps.random.between(200, 3000));
    }
  }

  /** After many failures the next attempt is far away, so the user asks for it. */
  async isDone(): Promise<boolean> {
    const { auth } = this.#deps.device.rpc;
    for (const { requestId, state } of await this.#listOpen()) {
      if (state === 'waiting-network') await auth.feedbackRetry.mutate({ requestId });
    }
    return (await this.#listOpen()).length === 0;
  }

  /** A recipient knows a repeated delivery by its key. */
  check(): void {
    const keys = new Map<string, unknown>();
    for (const { key, text } of this.#arrivals) {
      if (!text || (keys.get(text) ?? key) !== key) {
        throw new Error(`Feedback arrived without its text or under two keys: ${text}`);
      }
      keys.set(text, key);
    }
  }

  checkResult(): void {
    const arrived = new Set(this.#arrivals.map(({ text }) => text));
    const lost = this.#accepted.filter((text) => !arrived.has(text));
    if (lost.length > 0) throw new Error(`Feedback was lost: ${lost.join(' ')}`);
  }

  describe(): string {
    return `${this.#accepted.length} messages of feedback`;
  }

  disconnect(): void {
    this.#server.closeAllConnections();
  }

  async dispose(): Promise<void> {
    this.#server.close();
    this.disconnect();
  }

  async #listOpen(): Promise<FeedbackDeliveryItem[]> {
    const deliveries = await this.#deps.device.rpc.auth.feedbackDeliveries.query();
    const stuck = deliveries.find(({ state }) => state === 'needs-attention');
    if (stuck) throw new Error(`Feedback is stuck: ${JSON.stringify(stuck)}`);
    return deliveries.filter(({ state }) => state !== 'completed');
  }

  async #send(): Promise<void> {
    const { auth } = this.#deps.device.rpc;
    const description = `Complaint ${++this.#written}.`;
    const { accountKey } = await auth.feedbackDeliveryContext.query({});
    const withLogs = this.#deps.random.next() < 0.3;
    const { packageId } = withLogs ? await auth.feedbackPackageCreate.mutate({}) : {};
    const result = await auth.feedbackSubmit.mutate({ accountKey, description, packageId });
    // A full disk is reported here.
    if (result.success) this.#accepted.push(description);
  }
}

import * as z from 'zod';
import { delay, untilAborted } from '#shared/async/abort.ts';
import { parseJson } from '#shared/json.ts';
import { type Answer, type Call, json, type ReceivedRequest } from './call.ts';

/** How the next requests to a path are answered, in place of the usual answer. */
export const faultSchema = z.strictObject({
  path: z.string(),
  times: z.int().positive().default(1),
  /** Milliseconds before anything happens. Alone it makes the usual answer a slow one. */
  wait: z.number().nonnegative().default(0),
  status: z.int().min(200).max(599).optional(),
  headers: z.record(z.string(), z.string()).default({}),
  /** Text is sent as it stands, everything else as JSON. */
  body: z.unknown().optional(),
  /** The connection breaks, or stays open and silent. */
  end: z.enum(['cut', 'hang']).optional(),
});

export type Fault = z.input<typeof faultSchema>;

/** What tests arrange and look up: failures of any service, and the requests that arrived. */
export class FaultInjector {
  readonly received: ReceivedRequest[] = [];
  readonly #faults: (z.output<typeof faultSchema> & { released?: Promise<void> })[] = [];

  arrange(faults: Fault[]): void {
    this.#faults.push(...faults.map((fault) => faultSchema.parse(fault)));
  }

  /** The next request to the path waits for its answer until the returned function is called. */
  hold(fault: Fault): () => void {
    let release = (): void => {};
    const released = new Promise<void>((resolve) => (release = resolve));
    this.#faults.push({ ...faultSchema.parse(fault), released });
    return release;
  }

  record(method: string, { url, headers, body }: Call): ReceivedRequest {
    const text = body.toString();
    const request = {
      method,
      host: url.hostname,
      path: url.pathname,
      query: url.search,
      headers,
      body: parseJson(text) ?? text,
      piecesSentAt: [],
    };
    this.received.push(request);
    return request;
  }

  /** Nothing when the request is to be answered as usual. */
  async answer({ url, response, signal }: Call): Promise<Answer | undefined> {
    const index = this.#faults.findIndex((fault) => fault.path === url.pathname);
    const fault = this.#faults[index];
    if (!fault) return undefined;
    fault.times -= 1;
    if (fault.times === 0) this.#faults.splice(index, 1);

    await delay(fault.wait, signal);
    if (fault.released) await untilAborted(fault.released, signal);
    if (fault.end === 'cut') response.destroy();
    if (fault.end) return untilAborted(new Promise<never>(() => {}), signal);
    if (fault.status === undefined && fault.body === undefined) return undefined;
    const answer =
      typeof fault.body === 'string'
        ? { body: fault.body }
        : json(fault.body ?? { error: 'fault' });
    return { ...answer, status: fault.status, headers: { ...answer.headers, ...fault.headers } };
  }
}

import * as z from 'zod';
import { delay, untilAborted } from '#shared/async/abort.ts';
import { parseJson } from '#shared/json.ts';
import { type Reply, type Call, json, type ReceivedRequest } from './call.ts';

/** Describes a response that replaces the normal one for the next requests to a path. */
export const faultSchema = z.strictObject({
  path: z.string(),
  times: z.int().positive().default(1),
  /** The delay in milliseconds. With no other field set, the normal response is merely slow. */
  wait: z.number().nonnegative().default(0),
  status: z.int().min(200).max(599).optional(),
  headers: z.record(z.string(), z.string()).default({}),
  /** A string is sent unchanged, anything else as JSON. */
  body: z.unknown().optional(),
  /** Drops the connection, or leaves it open without responding. */
  end: z.enum(['cut', 'hang']).optional(),
});

export type Fault = z.input<typeof faultSchema>;

/** Lets tests inject failures into any service and inspect the requests that arrived. */
export class FaultInjector {
  readonly received: ReceivedRequest[] = [];
  readonly #faults: (z.output<typeof faultSchema> & { released?: Promise<void> })[] = [];

  arrange(faults: Fault[]): void {
    this.#faults.push(...faults.map((fault) => faultSchema.parse(fault)));
  }

  clear(): void {
    this.#faults.length = 0;
    this.received.length = 0;
  }

  /** Holds the next request to the path until the returned function is called. */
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

  /** Returns the injected reply, or undefined if the request should be handled normally. */
  async reply({ url, response, signal }: Call): Promise<Reply | undefined> {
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
    const reply =
      typeof fault.body === 'string'
        ? { body: fault.body }
        : json(fault.body ?? { error: 'fault' });
    return { ...reply, status: fault.status, headers: { ...reply.headers, ...fault.headers } };
  }
}

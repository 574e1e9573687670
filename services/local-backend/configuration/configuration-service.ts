import path from 'node:path';
import * as z from 'zod';
import { delay } from '#shared/async/abort.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { type Call, json, type Route } from '../core/call.ts';
import { StateFile } from '../core/state-file.ts';
import type { Accounts } from '../sign-in/accounts.ts';

/** Maps a namespace and a key to a value. The state file has the same shape and can be edited by hand. */
const valuesSchema = z.record(z.string(), z.record(z.string(), z.unknown()));

const keepAliveIntervalMs = 20_000;

/** Serves remote configuration values and feature switches, and streams an event for each change. */
export class ConfigurationService {
  readonly #accounts: Accounts;
  readonly #values: StateFile<z.infer<typeof valuesSchema>>;
  readonly #changed = new Emitter<{ namespace: string; key: string }>();

  constructor(options: { folder: string; accounts: Accounts }) {
    this.#accounts = options.accounts;
    this.#values = new StateFile({
      file: path.join(options.folder, 'configuration.json'),
      schema: valuesSchema,
      initial: () => ({}),
    });
  }

  get routes(): Route[] {
    return [
      { method: 'GET', path: '/config/v1/values', handle: (call) => this.#list(call) },
      { method: 'GET', path: '/config/v1/changes', handle: (call) => this.#follow(call) },
    ];
  }

  /** Sets a value. Omitting the value deletes the key. */
  set(namespace: string, key: string, value?: unknown): void {
    this.#values.update((values) => ({
      ...values,
      [namespace]: { ...values[namespace], [key]: value },
    }));
    this.#changed.emit({ namespace, key });
  }

  #list(call: Call) {
    this.#accounts.requireAccess(call);
    const wanted = call.url.searchParams.getAll('namespace');
    const namespaces = Object.entries(this.#values.read())
      .filter(([name]) => wanted.length === 0 || wanted.includes(name))
      .map(([name, values]) => {
        const entries = Object.entries(values).map(([key, value]) => [key, { value }]);
        return [name, Object.fromEntries(entries)];
      });
    return json({ namespaces: Object.fromEntries(namespaces) });
  }

  async #follow(call: Call): Promise<undefined> {
    this.#accounts.requireAccess(call);
    const { response, signal } = call;
    response.writeHead(200, { 'content-type': 'text/event-stream', 'cache-control': 'no-store' });
    const stop = this.#changed.on((change) => {
      response.write(`event: change\ndata: ${JSON.stringify(change)}\n\n`);
    });
    signal.addEventListener('abort', stop);
    for (;;) {
      response.write(': still here\n\n');
      await delay(keepAliveIntervalMs, signal);
    }
  }
}

import { randomUUID } from 'node:crypto';
import path from 'node:path';
import * as z from 'zod';
import { errorMessage } from '#shared/errors.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import {
  type MediaServer,
  mediaServerPath,
  mediaServerSchema,
  type MediaStatus,
  mediaTasksPath,
} from '#shared/media-service.ts';
import { type Call, HttpError, json, type Reply, type Route } from '../core/call.ts';
import { Connections } from '../core/connections.ts';
import { StateFile } from '../core/state-file.ts';
import type { Access, Accounts } from '../sign-in/accounts.ts';
import { listOperations, tryServer } from './media-provider.ts';

interface Task {
  identityId: string;
  status: 'processing' | 'completed' | 'failed';
  outputs: Buffer[];
  error?: string;
}

const generationTimeoutMs = 30 * 60_000;
/** The application accepts no larger outputs. */
const maxOutputBytes = 1024 ** 3;
/** The application saves outputs as soon as they are ready, so they are kept only in memory, and not for long. */
const keepTaskMs = 2 * 60 * 60_000;
const serverChangeSchema = z.object({ server: mediaServerSchema.nullable() });

/** Forwards media tasks to the server that each identity has named. */
export class MediaService {
  readonly #accounts: Accounts;
  readonly #servers: StateFile<Record<string, MediaServer | null>>;
  readonly #tasks = new Map<string, Task>();
  readonly #connections = new Connections();

  constructor({ accounts, folder }: { accounts: Accounts; folder: string }) {
    this.#accounts = accounts;
    this.#servers = new StateFile({
      file: path.join(folder, 'media-servers.json'),
      schema: z.record(z.string(), mediaServerSchema.nullable()),
      initial: () => ({}),
    });
  }

  get routes(): Route[] {
    const accounts = this.#accounts;
    return [
      accounts.route('GET', mediaServerPath, (access) => json(this.#getStatus(access))),
      accounts.route('PUT', mediaServerPath, (access, call) => this.#setServer(access, call)),
      accounts.route('POST', '/vendors/:provider/v1/:model/:action', (access, call) =>
        this.#submit(access, call),
      ),
      accounts.route('GET', `${mediaTasksPath}/:id`, (access, call) =>
        this.#describe(access, call),
      ),
      {
        method: 'GET',
        path: `${mediaTasksPath}/:id/outputs/:index`,
        handle: (call) => {
          const output = this.#requireTask(accounts.requireAccess(call), call).outputs[
            Number(call.params.index)
          ];
          if (!output) return json({ error: 'There is no such output.' }, 404);
          return void call.response.writeHead(200, { 'content-length': output.length }).end(output);
        },
      },
    ];
  }

  #getStatus({ identity }: Access): MediaStatus {
    const server = this.#servers.read()[identity.id];
    if (!server) return { server: null, routes: [] };
    const { apiKey: _, ...shown } = server;
    return { server: shown, routes: [...listOperations(server).keys()] };
  }

  async #setServer(access: Access, call: Call): Promise<Reply> {
    const { data } = serverChangeSchema.safeParse(parseJson(call.body.toString()));
    if (!data) return json({ error: 'invalid_request' }, 400);
    const { id } = access.identity;
    const server = data.server && withKeptKey(data.server, this.#servers.read()[id]);
    const fetch = this.#connections.fetchBy(call);
    const failure = server ? await tryServer({ ...server, fetch }) : undefined;
    if (!failure) this.#servers.update((servers) => ({ ...servers, [id]: server }));
    return json({ ...this.#getStatus(access), failure });
  }

  #submit({ identity }: Access, call: Call): Reply {
    const server = this.#servers.read()[identity.id];
    const generate = listOperations(server).get(call.url.pathname);
    const request = parseJson(call.body.toString());
    if (!server || !generate)
      return json({ error: { message: 'No media server is set for this model.' } }, 404);
    if (!isRecord(request))
      return json({ error: { message: 'The request is not a JSON object.' } }, 400);
    const id = randomUUID();
    const task: Task = { identityId: identity.id, status: 'processing', outputs: [] };
    this.#tasks.set(id, task);
    setTimeout(() => this.#tasks.delete(id), keepTaskMs).unref();
    const reachable = {
      ...server,
      fetch: this.#connections.fetchBy(call, maxOutputBytes),
      fetchPublic: (url: string, init: RequestInit) =>
        this.#connections.fetchPublic(call, url, init),
    };
    generate(reachable, request, AbortSignal.timeout(generationTimeoutMs)).then(
      (outputs) => Object.assign(task, { status: 'completed', outputs }),
      (error: unknown) => Object.assign(task, { status: 'failed', error: errorMessage(error) }),
    );
    return json({ task_info: { id, status: task.status } }, 202);
  }

  #describe(access: Access, call: Call): Reply {
    const { status, error, outputs } = this.#requireTask(access, call);
    const artifacts = outputs.map((_, index) => `${call.url.pathname}/outputs/${index}`);
    return json({ task_info: { id: call.params.id, status, error }, artifacts });
  }

  #requireTask({ identity }: Access, { params }: Call): Task {
    const task = this.#tasks.get(params.id ?? '');
    if (task?.identityId === identity.id) return task;
    throw new HttpError(
      'NOT_FOUND',
      json({ error: 'The media task is unknown or has expired.' }, 404),
    );
  }
}

/** An edit that gives no key keeps the stored one, but only for the same server. */
function withKeptKey(server: MediaServer, stored: MediaServer | null | undefined): MediaServer {
  const isSame = stored && new URL(stored.url).origin === new URL(server.url).origin;
  return { ...server, apiKey: server.apiKey || (isSame ? stored.apiKey : undefined) };
}

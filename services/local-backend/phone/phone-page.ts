import { once } from 'node:events';
import * as z from 'zod';
import { parseJson } from '#shared/json.ts';
import { type Call, HttpError, json, languageOf, type Reply, type Route } from '../core/call.ts';
import { DeviceRequestError } from '../devices/device-connection.ts';
import type { DeviceService } from '../devices/device-service.ts';
import { sendFile } from '../devices/file-transfers.ts';
import type { FeedbackService } from '../feedback/feedback-service.ts';
import { SessionError, toSessionError } from '../sessions/session-service.ts';
import { computerPath, type computerSchema } from './address-check.ts';
import { type AccessAnswer, createPageScript } from './page-script.ts';
import { pageStyle } from './page-style.ts';
import {
  fileRequestSchema,
  type LogPosition,
  newTaskSchema,
  phoneMessageSchema,
  type PhoneTasks,
} from './phone-tasks.ts';
import { renderPage } from './render-page.ts';

export interface Phone {
  identityId: string;
  deviceId: string;
  name: string;
  platform: string;
  /** The origin under which it reaches the page. */
  address: string | undefined;
  /** Aborts when the phone loses its access. */
  signal: AbortSignal;
}

interface Deps {
  /** Tells this computer's page from those of others. */
  computerId: string;
  tasks: PhoneTasks;
  devices: Pick<DeviceService, 'noteOnline'>;
  feedback: Pick<FeedbackService, 'isLocalOnly'>;
  /** Returns the origin under which the phone that the code is for reaches the page. */
  findPairingAddress: (code: string) => string | undefined;
  /** Returns the phone that the user has allowed under this token. */
  findPhone: (token: string) => Phone | undefined;
  /** Returns what the phone and the computer show while the user decides about the phone. */
  findDigits: (token: string) => string | undefined;
  /** Exchanges a code for the token of a phone that the user has yet to allow. A phone keeps the token that it has. */
  claim: (
    code: string,
    phone: Pick<Phone, 'name' | 'platform'>,
    knownToken: string,
  ) => string | undefined;
}

/** The prefix has browsers refuse the cookie from other hosts and from insecure pages. */
const cookieName = '__Host-phone';
const cookieSeconds = 400 * 24 * 60 * 60;
const heartbeatMs = 15_000;
/** A phone that changes from one task to another stays online. */
const farewellMs = 5000;

/** Serves the phone's page, and what it asks for. */
export class PhonePage {
  readonly #deps: Deps;
  /** The number of open connections of each phone. */
  readonly #connections = new Map<string, number>();
  #isDisposed = false;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  dispose(): void {
    this.#isDisposed = true;
  }

  get routes(): Route[] {
    const { tasks } = this.#deps;
    const file = (path: string, type: string, body: string): Route =>
      page('GET', path, () => ({
        headers: { 'content-type': `${type}; charset=utf-8`, 'cache-control': 'no-cache' },
        body,
      }));
    return [
      page('GET', '/', (call) => renderPage(languageOf(call))),
      file('/phone.js', 'text/javascript', createPageScript()),
      file('/phone.css', 'text/css', pageStyle),
      page('GET', computerPath, () =>
        json({ id: this.#deps.computerId } satisfies z.infer<typeof computerSchema>),
      ),
      page('GET', '/api/access', (call) => {
        const token = tokenOf(call);
        const phone = this.#deps.findPhone(token);
        const digits = this.#deps.findDigits(token);
        const state = digits === undefined ? 'none' : 'waiting';
        if (!phone) return json({ state, digits } satisfies AccessAnswer);
        const id = call.url.searchParams.get('task') ?? '';
        const { title, takesFeedback } = tasks.find(phone.identityId, id) ?? {};
        const keepsFeedback = takesFeedback && this.#deps.feedback.isLocalOnly;
        const task = { title, takesFeedback, keepsFeedback };
        return json({ state: 'allowed', digits, ...task } satisfies AccessAnswer);
      }),
      page('POST', '/api/pair', (call) => this.#pair(call)),
      page('GET', '/api/tasks', async (call) => {
        const phone = this.#requirePhone(call);
        const lists = (signal: AbortSignal) => tasks.followList(phone.identityId, signal);
        await this.#stream(call, phone, lists, (list) => ({ data: list }));
        return undefined;
      }),
      this.#post('/api/tasks', newTaskSchema, async (phone, request) => ({
        id: await tasks.create(phone.identityId, request),
      })),
      page('GET', '/api/events', async (call) => {
        const phone = this.#requirePhone(call);
        const id = call.url.searchParams.get('task') ?? '';
        if (!tasks.find(phone.identityId, id)) return refuse(404, 'SESSION_NOT_FOUND');
        const position = readPosition(call);
        const batches = (signal: AbortSignal) =>
          tasks.follow(phone.identityId, id, position, signal);
        await this.#stream(call, phone, batches, ({ eventStreamId, events }) => {
          const { seq_id: first, seq_ids: joined = [first] } = events.at(-1)?._meta ?? {};
          return { id: `${joined.at(-1) ?? 0} ${eventStreamId}`, data: { eventStreamId, events } };
        });
        return undefined;
      }),
      this.#post('/api/messages', phoneMessageSchema, async ({ identityId }, message) => {
        if (!tasks.find(identityId, message.params.sessionId))
          throw new SessionError('SESSION_NOT_FOUND');
        await tasks.send(identityId, message);
        return {};
      }),
      this.#post('/api/files', fileRequestSchema, async (phone, request, call) => {
        const signal = AbortSignal.any([call.signal, phone.signal]);
        const { id } = await tasks.fetchFile(phone.identityId, request, signal);
        return { id };
      }),
      page('GET', '/api/files/:id', async (call) => {
        const phone = this.#requirePhone(call);
        const found = tasks.findFile(phone.identityId, call.params.id ?? '');
        if (!found) return refuse(404, 'FILE_NOT_FOUND');
        await sendFile(found, call, phone.signal);
        return undefined;
      }),
    ];
  }

  /** Returns the route of what a phone asks its user's tasks for. */
  #post<Request>(
    path: string,
    schema: z.ZodType<Request>,
    handle: (phone: Phone, request: Request, call: Call) => Promise<object>,
  ): Route {
    return page('POST', path, async (call) => {
      const phone = this.#requirePhone(call);
      requireOwnPage(call, phone.address);
      const request = schema.safeParse(parseJson(call.body.toString()));
      if (!request.success) return refuse(400, 'INVALID_REQUEST');
      try {
        return json(await handle(phone, request.data, call));
      } catch (error) {
        return replyTo(error);
      }
    });
  }

  #pair(call: Call): Reply {
    const { claim, findPairingAddress } = this.#deps;
    const { data } = z
      .object({ code: z.string().min(1).max(256) })
      .safeParse(parseJson(call.body.toString()));
    const address = data && findPairingAddress(data.code);
    if (address === undefined) return refuse(410, 'CODE_EXPIRED');
    requireOwnPage(call, address);
    const token = claim(data!.code, describePhone(call), tokenOf(call));
    if (!token) return refuse(410, 'CODE_EXPIRED');
    const attributes = `Path=/; Max-Age=${cookieSeconds}; Secure; HttpOnly; SameSite=Strict`;
    return json({}, 200, { 'set-cookie': `${cookieName}=${token}; ${attributes}` });
  }

  #requirePhone(call: Call): Phone {
    const phone = this.#deps.findPhone(tokenOf(call));
    if (phone) return phone;
    throw new HttpError('UNAUTHORIZED', refuse(401, 'UNAUTHORIZED'));
  }

  /** Sends server-sent events until the phone disconnects or loses its access. */
  async #stream<Item>(
    { response, signal: closed }: Call,
    phone: Phone,
    follow: (signal: AbortSignal) => AsyncIterable<Item>,
    present: (item: Item) => { id?: string; data: unknown },
  ): Promise<void> {
    const signal = AbortSignal.any([closed, phone.signal]);
    const end = (): void => void response.destroy();
    // What is still on its way must not reach a phone that was removed.
    phone.signal.addEventListener('abort', end);
    response.writeHead(200, {
      'content-type': 'text/event-stream',
      'cache-control': 'no-store',
      // Proxies would otherwise collect the events.
      'x-accel-buffering': 'no',
    });
    response.write('retry: 1000\n\n');
    const heartbeat = setInterval(() => response.write(':\n\n'), heartbeatMs);
    this.#noteConnections(phone, 1);
    try {
      for await (const item of follow(signal)) {
        if (signal.aborted) return;
        const { id, data } = present(item);
        const text = `${id === undefined ? '' : `id: ${id}\n`}data: ${JSON.stringify(data)}\n\n`;
        if (!response.write(text)) await once(response, 'drain', { signal });
      }
    } catch (error) {
      if (signal.aborted) return;
      console.error('Local services: Failed to follow a task.', error);
      // The phone asks again, but must not take this for a lost connection.
      response.write('event: failed\ndata: {}\n\n');
    } finally {
      clearInterval(heartbeat);
      phone.signal.removeEventListener('abort', end);
      this.#noteConnections(phone, -1);
      response.end();
    }
  }

  #noteConnections({ identityId, deviceId }: Phone, change: number): void {
    const { devices } = this.#deps;
    const count = (this.#connections.get(deviceId) ?? 0) + change;
    if (count > 0) this.#connections.set(deviceId, count);
    else this.#connections.delete(deviceId);
    if (count > 0) return devices.noteOnline(identityId, deviceId, true);
    const leave = (): void => {
      if (this.#isDisposed || this.#connections.has(deviceId)) return;
      devices.noteOnline(identityId, deviceId, false);
    };
    setTimeout(leave, farewellMs).unref();
  }
}

function page(method: 'GET' | 'POST', path: string, handle: Route['handle']): Route {
  return { method, path, isPage: true, handle };
}

function refuse(status: number, code: string): Reply {
  return json({ code }, status);
}

/** Refuses requests that the page of another site has sent. */
function requireOwnPage({ headers }: Call, address: string | undefined): void {
  if (address !== undefined && headers.origin === address) return;
  throw new HttpError('FOREIGN_PAGE', refuse(403, 'FOREIGN_PAGE'));
}

/** Tells the phone why a task or its computer has refused. */
function replyTo(reason: unknown): Reply {
  const error = toSessionError(reason);
  if (error instanceof SessionError) return error.reply;
  if (!(error instanceof DeviceRequestError)) throw error;
  return refuse(error.code === 'UNAVAILABLE' ? 503 : 409, error.reason);
}

function tokenOf({ headers }: Call): string {
  const pattern = new RegExp(`(?:^|;\\s*)${cookieName}=([^;]+)`);
  return pattern.exec(headers.cookie ?? '')?.[1] ?? '';
}

/** Reads where the phone has stopped. Browsers repeat the id of the last event when they reconnect by themselves. */
function readPosition({ headers, url }: Call): LogPosition {
  const last = headers['last-event-id']?.toString() ?? url.searchParams.get('after') ?? '';
  const [, seq, eventStreamId] = /^(\d{1,15}) (.+)$/.exec(last) ?? [];
  return eventStreamId ? { afterSeq: Number(seq), eventStreamId } : { afterSeq: 0 };
}

const phones = [
  ['iPhone', 'ios'],
  ['iPad', 'ios'],
  ['Android', 'android'],
] as const;

function describePhone({ headers }: Call): Pick<Phone, 'name' | 'platform'> {
  const [name, platform] = phones.find(([mark]) => headers['user-agent']?.includes(mark)) ?? [
    'Browser',
    'web',
  ];
  return { name, platform };
}

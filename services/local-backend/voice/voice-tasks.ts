import { randomUUID } from 'node:crypto';
import type * as z from 'zod';
import { applicationProxyHeader } from '#shared/address-map.ts';
import type { AsrServiceMessage } from '#shared/voice/task-messages.ts';
import {
  acceptedSchema,
  closeTaskSchema,
  openTaskSchema,
  sendMessagesSchema,
  VOICE_EVENT,
  VOICE_ROUTE,
  VOICE_STREAM,
  voiceConnectionSchema,
} from '#shared/voice/voice-gateway.ts';
import type { DeviceService } from '../devices/device-service.ts';
import type { Device } from '../devices/device-store.ts';
import type { SpeechService } from './speech-service.ts';
import { VoiceTask } from './voice-task.ts';

interface Options {
  devices: Pick<DeviceService, 'addRoute' | 'changed' | 'find' | 'push'>;
  speech: Pick<SpeechService, 'recognise'>;
  /** How long the tasks of a computer survive without a connection. */
  keepSpeechMs?: number;
}

/** The voice session of one computer. */
interface VoiceSession {
  sid: string;
  tasks: Map<string, VoiceTask>;
  expiry?: NodeJS.Timeout;
}

interface Delivery {
  message: string;
  expiry: NodeJS.Timeout;
}

const maxOpenTasks = 4;
/** How long a text waits for the computer to accept it. */
const deliveryMs = 10 * 60_000;

/** Recognises the speech that computers send over the device gateway. */
export class VoiceTasks {
  readonly #options: Options;
  readonly #sessions = new Map<string, VoiceSession>();
  /** The last messages of tasks that no page has accepted, by computer and open id. */
  readonly #deliveries = new Map<string, Map<string, Delivery>>();

  constructor(options: Options) {
    this.#options = options;
    const { devices } = options;
    devices.changed.on(({ identityId, deviceId, kind }) => {
      const key = keyOf(identityId, deviceId);
      if (kind === 'deleted') this.#forget(key);
      else if (kind === 'presence') this.#notePresence(key, devices.find(identityId, deviceId));
    });
    const { connect, open, send, close, drain, accepted } = VOICE_ROUTE;
    this.#serve(connect, voiceConnectionSchema, (caller) => {
      const key = keyOf(caller.identityId, caller.id);
      const session = this.#sessions.get(key) ?? { sid: randomUUID(), tasks: new Map() };
      this.#sessions.set(key, session);
      return { sid: session.sid };
    });
    this.#serve(open, openTaskSchema, (caller, request) => this.#open(caller, request));
    this.#serve(send, sendMessagesSchema, (caller, { openId, first, messages }) => {
      const task = this.#sessionOf(caller)?.tasks.get(openId);
      if (!task || first > task.received) return undefined;
      for (const message of messages.slice(task.received - first)) task.take(message);
      return {};
    });
    this.#serve(close, closeTaskSchema, (caller, { openId }) => {
      const tasks = this.#sessionOf(caller)?.tasks;
      tasks?.get(openId)?.end();
      tasks?.delete(openId);
      return {};
    });
    this.#serve(drain, voiceConnectionSchema, (caller) => ({
      deliveries: [...this.#deliveriesOf(caller)].map(([deliveryId, { message }]) => ({
        deliveryId,
        message,
      })),
    }));
    this.#serve(accepted, acceptedSchema, (caller, { deliveryId, accepted: isAccepted }) => {
      const deliveries = this.#deliveriesOf(caller);
      if (isAccepted) clearTimeout(deliveries.get(deliveryId)?.expiry);
      if (isAccepted) deliveries.delete(deliveryId);
      return {};
    });
  }

  close(): void {
    for (const key of this.#sessions.keys()) this.#forget(key);
  }

  /** A handler that returns nothing does not know the task. */
  #serve<Body>(
    route: string,
    schema: z.ZodType<Body>,
    handle: (caller: Device, body: Body) => object | undefined,
  ): void {
    this.#options.devices.addRoute(route, schema, (caller, request) => {
      const body = handle(caller, request);
      return body ? { status: 200, body } : { status: 404, body: { code: 'TASK_NOT_FOUND' } };
    });
  }

  #open(
    caller: Device,
    { openId, proxy, ...request }: z.infer<typeof openTaskSchema>,
  ): object | undefined {
    const session = this.#sessionOf(caller);
    if (!session || session.tasks.has(openId)) return session && {};
    const { tasks } = session;
    const { identityId } = caller;
    const headers = { [applicationProxyHeader]: proxy };
    const push = (message: string): void => {
      const eventType = VOICE_EVENT.message;
      const event = { streamId: VOICE_STREAM, eventType, eventKey: openId };
      this.#options.devices.push(identityId, [{ ...event, data: Buffer.from(message) }], caller.id);
    };
    const task = new VoiceTask({
      recognise: (listeners) =>
        this.#options.speech.recognise({ ...request, identityId, headers, ...listeners }),
      isBusy: () => tasks.size > maxOpenTasks,
      send: (message) => push(JSON.stringify(message)),
      onEnded: (message) => push(this.#keep(caller, openId, message)),
    });
    tasks.set(openId, task);
    return {};
  }

  #keep(caller: Device, openId: string, message: AsrServiceMessage): string {
    const text = JSON.stringify(message);
    const deliveries = this.#deliveriesOf(caller);
    const expiry = setTimeout(() => deliveries.delete(openId), deliveryMs).unref();
    deliveries.set(openId, { message: text, expiry });
    return text;
  }

  #sessionOf({ identityId, id }: Device): VoiceSession | undefined {
    return this.#sessions.get(keyOf(identityId, id));
  }

  #deliveriesOf({ identityId, id }: Device): Map<string, Delivery> {
    const key = keyOf(identityId, id);
    const deliveries = this.#deliveries.get(key) ?? new Map<string, Delivery>();
    this.#deliveries.set(key, deliveries);
    return deliveries;
  }

  #notePresence(key: string, device: { presence: string } | undefined): void {
    const session = this.#sessions.get(key);
    if (!session) return;
    clearTimeout(session.expiry);
    if (device?.presence === 'online') return;
    const { keepSpeechMs = 60_000 } = this.#options;
    session.expiry = setTimeout(() => this.#endSession(key), keepSpeechMs).unref();
  }

  #endSession(key: string): void {
    const session = this.#sessions.get(key);
    this.#sessions.delete(key);
    clearTimeout(session?.expiry);
    for (const task of session?.tasks.values() ?? []) task.end();
  }

  #forget(key: string): void {
    this.#endSession(key);
    for (const { expiry } of this.#deliveries.get(key)?.values() ?? []) clearTimeout(expiry);
    this.#deliveries.delete(key);
  }
}

function keyOf(identityId: string, deviceId: string): string {
  return JSON.stringify([identityId, deviceId]);
}

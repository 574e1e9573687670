import * as z from 'zod';
import { delay } from '#shared/async/abort.ts';
import {
  idempotencyKeySchema,
  SESSION_METHOD,
  type SessionEvent,
  sessionEventSchema,
  sessionRequestSchemas,
} from '#shared/cloud-sessions/protocol.ts';
import type { DeviceView } from '#shared/device-sync/gateway-frames.ts';
import type { DeviceService } from '../devices/device-service.ts';
import type { FileTransfers, SentFile, TransferredFile } from '../devices/file-transfers.ts';
import { FileCatalogue, refusal } from '../file-store/file-catalogue.ts';
import { SessionError, type SessionService } from '../sessions/session-service.ts';
import { listResults } from '../task-runner/task-files.ts';

/** A task as the phone lists it. */
export interface PhoneTask {
  id: string;
  title: string;
  status: string;
  /** The name of its computer, or null for a task in the background. */
  computer: string | null;
  isOnline: boolean;
  takesFeedback: boolean;
  updatedAt: string;
}

/** A computer on which the phone can start tasks. */
export interface PhoneComputer {
  id: string;
  name: string;
  isOnline: boolean;
  /** Whether remote access is on there. */
  isOpen: boolean;
}

export interface PhoneList {
  tasks: PhoneTask[];
  /** Those that can begin a task at once come first. */
  computers: PhoneComputer[];
}

/** The next events of a task. Another `eventStreamId` means that the task's log begins anew. */
export interface EventBatch {
  eventStreamId: string;
  events: SessionEvent[];
}

export interface LogPosition {
  eventStreamId?: string;
  afterSeq: number;
}

const taskParamsSchema = z.object({ sessionId: z.string().min(1).max(256) });
const textBlockSchema = z.object({ type: z.literal('text'), text: z.string().min(1) });

/** All that a phone may send to a task. A repeated message has the same id. */
export const phoneMessageSchema = z.discriminatedUnion('method', [
  z.object({
    id: idempotencyKeySchema,
    method: z.literal(SESSION_METHOD.prompt),
    params: taskParamsSchema.extend({ prompt: z.array(textBlockSchema).min(1).max(10) }),
  }),
  z.object({
    id: idempotencyKeySchema,
    method: z.literal(SESSION_METHOD.cancel),
    /** `turnId` names the turn that the phone shows. One that has begun since keeps running. */
    params: taskParamsSchema.extend({ turnId: z.string().min(1).max(256).optional() }),
  }),
  z.object({
    id: idempotencyKeySchema,
    method: z.literal(SESSION_METHOD.answer),
    params: z.object(sessionRequestSchemas.answer.shape),
  }),
  // Only tasks on computers have messages that wait.
  z.object({
    id: idempotencyKeySchema,
    method: z.literal('session/queue_resume'),
    params: taskParamsSchema,
  }),
  z.object({
    id: idempotencyKeySchema,
    method: z.literal('session/queue_remove'),
    params: taskParamsSchema.extend({ inputId: z.string().min(1).max(256) }),
  }),
  // The computer delivers it.
  z.object({
    id: idempotencyKeySchema,
    method: z.literal('session/feedback'),
    params: taskParamsSchema.extend({
      requestId: z.uuid(),
      description: z.string().min(1).max(4000),
      includesLog: z.boolean(),
    }),
  }),
]);
export type PhoneMessage = z.infer<typeof phoneMessageSchema>;

/** Begins a task. A repeated request has the same id. */
export const newTaskSchema = z.object({
  id: idempotencyKeySchema,
  computer: z.string().max(256),
  prompt: z.array(textBlockSchema).min(1).max(10),
});

const maxListedTasks = 100;
const maxRememberedMessages = 1000;
/** Joins the changes of a running task. */
const listDelayMs = 300;

export const fileRequestSchema = z.object({
  sessionId: z.string().min(1).max(256),
  /** Relative to the task's folder. */
  path: z.string().min(1).max(4096),
});

interface Deps {
  folder: string;
  devices: DeviceService;
  sessions: SessionService;
  transfers: FileTransfers;
}

/** Brings together the tasks on the user's computers and those that run in the background. */
export class PhoneTasks {
  readonly #folder: string;
  readonly #devices: DeviceService;
  readonly #sessions: SessionService;
  readonly #transfers: FileTransfers;
  /** What the tasks in the background have been sent, because a repeated "stop" would end their next turn. */
  readonly #sent = new Map<string, Promise<void>>();

  constructor({ folder, devices, sessions, transfers }: Deps) {
    this.#folder = folder;
    this.#devices = devices;
    this.#transfers = transfers;
    this.#sessions = sessions;
  }

  /** Returns the latest tasks, newest first. */
  list(identityId: string): PhoneTask[] {
    return this.#collect(identityId)
      .toSorted((a, b) => Date.parse(b.updatedAt) - Date.parse(a.updatedAt))
      .slice(0, maxListedTasks);
  }

  #listComputers(identityId: string): PhoneComputer[] {
    const isOnline = ({ presence }: DeviceView): boolean => presence === 'online';
    return this.#devices
      .list(identityId)
      .filter(({ kind }) => kind === 'computer')
      .toSorted(
        (a, b) =>
          Number(b.connectable) - Number(a.connectable) ||
          Number(isOnline(b)) - Number(isOnline(a)) ||
          b.lastOnlineAt - a.lastOnlineAt,
      )
      .map((device) => ({
        id: device.deviceId,
        name: device.deviceName,
        isOnline: isOnline(device),
        isOpen: device.connectable,
      }));
  }

  find(identityId: string, id: string): PhoneTask | undefined {
    return this.#collect(identityId).find((task) => task.id === id);
  }

  #collect(identityId: string): PhoneTask[] {
    const computers = new Map(
      this.#devices.list(identityId).map((device) => [device.deviceId, device]),
    );
    const local = this.#devices.sessions.list(identityId).flatMap(({ deviceId, record }) => {
      const computer = computers.get(deviceId);
      return !computer || record.archived
        ? []
        : {
            id: record.sessionId,
            title: record.title ?? '',
            status: record.runtimeState,
            computer: computer.deviceName,
            isOnline: computer.presence === 'online',
            takesFeedback: !computer.hidesFeedback,
            updatedAt: record.updatedAt,
          };
    });
    const background = this.#sessions.list(identityId).map(({ record, status }) => ({
      id: record.id,
      title: record.name,
      status,
      computer: null,
      isOnline: true,
      takesFeedback: false,
      updatedAt: record.updatedAt,
    }));
    return [...local, ...background];
  }

  /** Yields the list, and again whenever it has changed. */
  async *followList(identityId: string, signal: AbortSignal): AsyncGenerator<PhoneList, void> {
    let hasChanged = true;
    let wake = (): void => {};
    const note = (change: { identityId: string }): void => {
      if (change.identityId !== identityId) return;
      hasChanged = true;
      wake();
    };
    const subscriptions = [
      this.#devices.changed.on(note),
      this.#devices.sessions.changed.on(note),
      this.#sessions.notified.on(note),
    ];
    const stop = (): void => wake();
    signal.addEventListener('abort', stop);
    try {
      let sent = '';
      while (!signal.aborted) {
        if (!hasChanged) await new Promise<void>((resolve) => (wake = resolve));
        if (signal.aborted) return;
        hasChanged = false;
        const list = {
          tasks: this.list(identityId),
          computers: this.#listComputers(identityId),
        };
        const text = JSON.stringify(list);
        if (text !== sent) yield list;
        sent = text;
        await delay(listDelayMs, signal).catch(() => {});
      }
    } finally {
      signal.removeEventListener('abort', stop);
      for (const unsubscribe of subscriptions) unsubscribe();
    }
  }

  /** Yields the events after a position, and then each new one. */
  async *follow(
    identityId: string,
    id: string,
    { eventStreamId, afterSeq }: LogPosition,
    signal: AbortSignal,
  ): AsyncGenerator<EventBatch, void> {
    const background = this.#findBackground(identityId, id);
    if (!background) {
      yield* this.#devices.sessions.follow(identityId, id, { eventStreamId, afterSeq, signal });
      return;
    }
    const { record, log, lastSeqId, deleted } = background;
    const isSameLog = eventStreamId === record.eventStreamId && afterSeq <= lastSeqId;
    const ending = AbortSignal.any([signal, deleted]);
    for await (const lines of log.follow(isSameLog ? afterSeq : 0, ending)) {
      const events = lines.map((line) => sessionEventSchema.parse(JSON.parse(line)));
      yield { eventStreamId: record.eventStreamId, events };
    }
  }

  /** Begins a task on a computer and returns its id, which is the same for a repeated request. */
  create(
    identityId: string,
    { id, computer, prompt }: z.infer<typeof newTaskSchema>,
  ): Promise<string> {
    return this.#devices.createTask(identityId, computer, { id, prompt });
  }

  /** Passes a message on. Resolves when it is accepted, which a repeated one is without further effect. */
  async send(identityId: string, message: PhoneMessage): Promise<void> {
    const { id, method, params } = message;
    const { sessionId } = params;
    if (!this.#findBackground(identityId, sessionId)) {
      // The end of a turn is announced, and expects no answer.
      const request = method === SESSION_METHOD.cancel ? {} : { id };
      await this.#devices.sessions.request(identityId, sessionId, 'dispatchAcp', {
        operationId: id,
        jsonRpcMessage: { jsonrpc: '2.0', ...request, method, params },
      });
      return;
    }
    const key = JSON.stringify([identityId, sessionId, id]);
    const sending = this.#sent.get(key) ?? this.#sendToBackground(identityId, message);
    this.#sent.set(key, sending);
    const [oldest = ''] = this.#sent.keys();
    if (this.#sent.size > maxRememberedMessages) this.#sent.delete(oldest);
    try {
      await sending;
    } catch (error) {
      this.#sent.delete(key);
      throw error;
    }
  }

  async #sendToBackground(identityId: string, { id, method, params }: PhoneMessage): Promise<void> {
    const { sessionId } = params;
    if (method === SESSION_METHOD.prompt)
      this.#sessions.prompt(identityId, sessionId, id, params.prompt);
    else if (method === SESSION_METHOD.cancel) {
      const { turnId: running } = this.#sessions.require(identityId, sessionId).turn;
      if (running === (params.turnId ?? running))
        await this.#sessions.cancel(identityId, sessionId);
    } else if (method !== SESSION_METHOD.answer) throw new SessionError('INVALID_REQUEST');
    else {
      const { permissionRequestId, outcome, optionId, answerTexts } = params;
      const answer = { outcome, optionId, answerTexts };
      this.#sessions.answer(identityId, sessionId, permissionRequestId, answer);
    }
  }

  /** Finds a result of a task in the background, or has the task's computer send one of its files. */
  async fetchFile(
    identityId: string,
    { sessionId, path }: z.infer<typeof fileRequestSchema>,
    signal: AbortSignal,
  ): Promise<Pick<TransferredFile, 'id'>> {
    if (!this.#findBackground(identityId, sessionId))
      return this.#transfers.fetch(identityId, sessionId, path, signal);
    const result = listResults(this.#openCatalogue(identityId), sessionId).get(path);
    if (!result) throw refusal(404, 'FILE_NOT_FOUND');
    return result;
  }

  findFile(identityId: string, id: string): SentFile | undefined {
    const transferred = this.#transfers.find(identityId, id);
    if (transferred) return transferred;
    const catalogue = this.#openCatalogue(identityId);
    const stored = catalogue.list().find((file) => file.id === id);
    return stored && { file: catalogue.pathOfBlob(stored.blob), sizeBytes: stored.size };
  }

  #openCatalogue(identityId: string): FileCatalogue {
    return new FileCatalogue(this.#folder, identityId);
  }

  #findBackground(identityId: string, id: string) {
    return this.#sessions.list(identityId).find(({ record }) => record.id === id);
  }
}

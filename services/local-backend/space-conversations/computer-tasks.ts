import { randomUUID } from 'node:crypto';
import * as z from 'zod';
import { SESSION_METHOD } from '#shared/cloud-sessions/protocol.ts';
import { DeviceRequestError } from '../devices/device-connection.ts';
import type { DeviceService } from '../devices/device-service.ts';
import type { DeviceSession } from '../devices/device-sessions.ts';

export interface ComputerTaskOptions {
  devices: Pick<DeviceService, 'find' | 'list' | 'sessions'>;
  /**
   * Returns the id of the message that mentions the task, among those that the user's assistant is answering. Only such a
   * message hands a task over.
   */
  findMention: (identityId: string, taskId: string) => string | undefined;
}

const shownTurns = 3;
const turnsSchema = z.object({
  turns: z.array(
    z.object({
      actorType: z.enum(['user', 'personal_assistant']),
      question: z.string(),
      answer: z.string(),
      status: z.string(),
    }),
  ),
});
const outputSchema = z.object({ files: z.array(z.object({ relativePath: z.string() })) });

const failures: Record<string, string> = {
  DEVICE_OFFLINE: 'The computer is off or not connected.',
  SESSION_BUSY: 'The task is busy, or the user has written in it. Read it later.',
  SESSION_NOT_FOUND: 'There is no such task. It may be deleted.',
  UNSUPPORTED_OPERATION:
    'This computer does not let assistants work with its tasks. It may do so after the application has been started again.',
};
export const notHandedOver =
  'The user works on this task. You can continue it once they have mentioned it with @ in a message to you.';

const unreachable =
  'No computer of the user can be reached. It has to be on, with the application open and remote access switched on in the settings under "Phone".';

/** Lets personal assistants work with the tasks on their users' computers, as far as the users allow it. */
export class AssistantComputerTasks {
  readonly #options: ComputerTaskOptions;

  constructor(options: ComputerTaskOptions) {
    this.#options = options;
  }

  /** Returns the tasks, latest first. A computer shows them only while its user has switched on remote access. */
  list(identityId: string): object[] {
    return this.#options.devices.sessions
      .list(identityId)
      .filter(({ record }) => !record.archived)
      .toSorted((a, b) => b.record.updatedAt.localeCompare(a.record.updatedAt))
      .map((session) => this.#describe(identityId, session));
  }

  /** Returns the state of a task, its latest turns and the files in its folder. Returns undefined if there is none. */
  async read(identityId: string, taskId: string): Promise<object | undefined> {
    const session = this.#options.devices.sessions.find(identityId, taskId);
    if (!session) return undefined;
    const ask = (method: string, params = {}) =>
      this.#ask(identityId, taskId, method, params, 'personal_assistant');
    const { turns } = turnsSchema.parse(await ask('listTurns', { pageSize: shownTurns }));
    const { files } = outputSchema.parse(await ask('getSessionOutput'));
    return {
      ...this.#describe(identityId, session),
      latest_turns: turns.toReversed().map(({ actorType, question, answer, status }) => ({
        asked_by: actorType === 'user' ? 'user' : 'you',
        question,
        answer,
        status,
      })),
      files: files.map(({ relativePath }) => relativePath),
    };
  }

  /** Begins a task on the computer that can be reached, and returns its id. The assistant may continue it. */
  async start(identityId: string, title: string, text: string): Promise<string> {
    const { devices } = this.#options;
    const computer = devices
      .list(identityId)
      .find(
        ({ kind, presence, connectable }) =>
          kind === 'computer' && presence === 'online' && connectable,
      );
    if (!computer) throw new Error(unreachable);
    const id = randomUUID();
    const taskId = await devices.sessions.create(identityId, computer.deviceId, { id, title });
    const change = { ownerType: 'personal_assistant', idempotencyKey: id };
    await this.#ask(identityId, taskId, 'changeOperationControl', change, 'user');
    await this.continue(identityId, taskId, text);
    return taskId;
  }

  /** Sends a message to the agent of a task. Throws if the user has not handed the task over. */
  async continue(identityId: string, taskId: string, text: string): Promise<void> {
    const mention = this.#options.findMention(identityId, taskId);
    if (mention !== undefined) {
      // The computer follows each key once, so a task that the user has taken back stays theirs until the next mention.
      const change = { ownerType: 'personal_assistant', idempotencyKey: `${mention}:${taskId}` };
      await this.#ask(identityId, taskId, 'changeOperationControl', change, 'user');
    }
    const id = randomUUID();
    const params = { sessionId: taskId, prompt: [{ type: 'text', text }] };
    const jsonRpcMessage = { jsonrpc: '2.0', id, method: SESSION_METHOD.prompt, params };
    const request = { operationId: id, jsonRpcMessage };
    await this.#ask(identityId, taskId, 'dispatchAcp', request, 'personal_assistant');
  }

  #describe(identityId: string, { deviceId, record }: DeviceSession): object {
    const { sessionId, title, runtimeState, updatedAt } = record;
    return {
      task_id: sessionId,
      name: title ?? '',
      computer: this.#options.devices.find(identityId, deviceId)?.deviceName ?? '',
      status: runtimeState,
      updated_at: updatedAt,
    };
  }

  async #ask(
    identityId: string,
    taskId: string,
    method: string,
    params: Record<string, unknown>,
    actorType: 'user' | 'personal_assistant',
  ): Promise<unknown> {
    try {
      const { sessions } = this.#options.devices;
      return await sessions.request(identityId, taskId, method, params, { actorType });
    } catch (error) {
      if (!(error instanceof DeviceRequestError)) throw error;
      if (error.code === 'PERMISSION_DENIED') throw new Error(notHandedOver, { cause: error });
      throw new Error(failures[error.reason] ?? error.message, { cause: error });
    }
  }
}

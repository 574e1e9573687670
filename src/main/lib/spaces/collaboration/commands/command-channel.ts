import type { CategoryLogger } from '#shared/logger.ts';
import { errorMessage } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import {
  type SpaceCommand,
  type SpaceCommandResult,
  spaceCommandResultSchema,
  spaceConversationPath,
} from '#shared/spaces/conversation.ts';
import type { SpaceResponse } from '#shared/spaces/route-request.ts';
import { CollaborationImError } from '../collaboration-errors.ts';

interface Request {
  method: 'GET' | 'POST';
  path: string;
  body?: SpaceCommand;
  timeoutMs?: number;
}

interface Deps {
  /** Returns the answer of the space service. Throws if none arrives. */
  request: (request: Request) => Promise<SpaceResponse>;
  log: Pick<CategoryLogger, 'warn'>;
}

/** Somebody waits for most commands. */
const timeoutMs = 15_000;
/** Statuses that say nothing about the command. */
const transientStatuses: readonly number[] = [401, 408, 425, 429];

/** Sends commands to the conversations of spaces. The service carries out each command id once. */
export class CommandChannel {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns what has become of the command, or undefined if nobody knows. */
  async send(spaceId: string, command: SpaceCommand): Promise<SpaceCommandResult | undefined> {
    const path = `${spaceConversationPath(spaceId)}/commands`;
    const answer = await this.#ask({ method: 'POST', path, body: command });
    return answer && toResult(answer, command.commandId);
  }

  /** Asks for a command whose answer was lost. Returns null if it has never arrived, and undefined if nobody knows. */
  async find(spaceId: string, commandId: string): Promise<SpaceCommandResult | null | undefined> {
    const path = `${spaceConversationPath(spaceId)}/commands/${encodeURIComponent(commandId)}`;
    const answer = await this.#ask({ method: 'GET', path });
    if (answer?.status === 404) return null;
    return answer && toResult(answer, commandId);
  }

  /** Carries out a command that the user waits for. Throws "RESULT_UNKNOWN" if nobody knows what has become of it. */
  async execute(spaceId: string, command: SpaceCommand): Promise<SpaceCommandResult> {
    const { commandId } = command;
    const result =
      (await this.send(spaceId, command)) ??
      (await this.find(spaceId, commandId)) ??
      // The service recognises the command if it has arrived in the meantime.
      (await this.send(spaceId, command));
    if (result) return result;
    throw new CollaborationImError('RESULT_UNKNOWN', {
      operationId: commandId,
      executionUncertain: true,
      lastDurableStatus: 'UNKNOWN',
    });
  }

  async #ask(request: Request): Promise<SpaceResponse | undefined> {
    try {
      const answer = await this.#deps.request({ ...request, timeoutMs });
      const isTransient = answer.status >= 500 || transientStatuses.includes(answer.status);
      return isTransient ? undefined : answer;
    } catch (error) {
      const { method } = request;
      this.#deps.log.warn('A command got no answer', { method, error: errorMessage(error) });
      return undefined;
    }
  }
}

function toResult({ ok, data }: SpaceResponse, commandId: string): SpaceCommandResult | undefined {
  if (ok) return spaceCommandResultSchema.safeParse(data).data;
  const code = isRecord(data) && typeof data.code === 'string' ? data.code : 'INVALID';
  return { commandId, status: 'FAILED', code };
}

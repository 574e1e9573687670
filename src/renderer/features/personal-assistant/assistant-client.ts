import * as z from 'zod/mini';
import type { RpcApi } from '#renderer/platform/rpc/rpc-api.ts';
import {
  type AssistantProfile,
  type AssistantTaskPage,
  assistantProfileSchema,
  assistantTaskPageSchema,
} from '#shared/spaces/assistant.ts';
import { CodedError } from '#shared/errors.ts';
import { SpaceApiError } from '#shared/spaces/errors.ts';
import type { SpaceResponse } from '#shared/spaces/route-request.ts';
import type { SpaceScope } from '#shared/spaces/scope.ts';

/** What the user chooses when the assistant is created. */
export interface AssistantInput {
  name: string;
  /** How the assistant addresses the user. */
  userTitle: string;
}

/** Reports an answer that is not what the service has agreed to send. */
export class InvalidResponseError extends CodedError {
  constructor() {
    super('INVALID_RESPONSE');
  }
}

const failureSchema = z.object({ code: z.string() });
export type AssistantTask = AssistantTaskPage['items'][number];
export type AssistantClient = ReturnType<typeof createAssistantClient>;

/** Creates the client of the service that keeps the personal assistant. */
export function createAssistantClient(
  { request }: Pick<RpcApi['personalAssistant'], 'request'>,
  scope: SpaceScope,
) {
  return {
    profile: async (): Promise<AssistantProfile> =>
      read(await request.mutate({ scope, operation: 'profile' }), assistantProfileSchema),
    /** Repeating a request with the same key has no further effect. */
    initialize: async (input: AssistantInput, idempotencyKey: string): Promise<AssistantProfile> =>
      read(
        await request.mutate({ scope, operation: 'initialize', input, idempotencyKey }),
        assistantProfileSchema,
      ),
    /** Returns all tasks that the assistant has started. */
    async listTasks(): Promise<AssistantTask[]> {
      const tasks: AssistantTask[] = [];
      let cursor: string | undefined;
      do {
        const answer = await request.mutate({ scope, operation: 'tasks', cursor });
        const page = read(answer, assistantTaskPageSchema);
        tasks.push(...page.items);
        cursor = page.next_cursor ?? undefined;
      } while (cursor !== undefined);
      return tasks;
    },
  };
}

function read<Schema extends z.core.$ZodType>(
  { ok, status, data }: SpaceResponse,
  schema: Schema,
): z.output<Schema> {
  if (!ok) {
    const code = z.safeParse(failureSchema, data).data?.code;
    throw new SpaceApiError(status, code ?? 'request_failed');
  }
  const content = z.safeParse(schema, data);
  if (!content.success) throw new InvalidResponseError();
  return content.data;
}

/** Returns whether the user can write to the assistant. */
export function isReady(
  profile: AssistantProfile,
): profile is AssistantProfile & Required<Pick<AssistantProfile, 'assistant'>> {
  return profile.status === 'READY' && profile.assistant !== undefined;
}

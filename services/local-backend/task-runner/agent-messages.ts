import { randomUUID } from 'node:crypto';
import { RequestError } from '@agentclientprotocol/sdk';
import * as z from 'zod';
import {
  normalizeEngineToolInput,
  normalizeEngineToolName,
} from '#shared/agent-engines/native-tools.ts';
import { errorCode, errorMessage, isDiskFull } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import { OWN_MODEL_FAILURE_NAMESPACE } from '#shared/messages/agent-error-codes.ts';
import { type AgentUpdate, type ToolCall, toolCallSchema } from './agent-process.ts';
import { displayConnectorCall } from './tool-displays.ts';

const engineId = 'vudivadaz';
export const questionTool = 'AskUserQuestion';

/** Readers of the log need both fields. */
const questionDefaults = { multiSelect: false, allowCustomInput: true };

export const internalError = -32603;

/** Describes what the back end itself asks the user about. */
export function toPermissionCall(
  { title, rawInput }: Pick<ToolCall, 'title' | 'rawInput'>,
  toolCallId: string = randomUUID(),
): ToolCall {
  const _meta = { toolName: title, dovri: { permissionKind: 'permission' } };
  return { toolCallId, title, rawInput, _meta };
}

/** Replaces the agent's own name for the tool and its input by the application's. */
export function toHostToolCall({ title, rawInput, ...call }: ToolCall): ToolCall {
  const toolName = normalizeEngineToolName(engineId, title);
  const input = normalizeEngineToolInput(engineId, title, rawInput);
  const questions = toolName === questionTool && isRecord(input) ? input.questions : undefined;
  const display = displayConnectorCall(toolName, input);
  return {
    ...call,
    title: toolName,
    rawInput: Array.isArray(questions)
      ? { questions: questions.map((question) => ({ ...questionDefaults, ...question })) }
      : input,
    _meta: {
      ...(isRecord(call._meta) && call._meta),
      toolName,
      ...(display && { dovri: { display } }),
    },
  };
}

export function toHostUpdate(update: AgentUpdate): AgentUpdate {
  const call = toolCallSchema.safeParse(update).data;
  return call ? { ...update, ...toHostToolCall(call) } : update;
}

/** In this form, the agent describes a failure of its model in the data of an error. */
const modelFailureSchema = z.looseObject({
  nuvikwork: z.looseObject({
    failure: z.looseObject({ source: z.looseObject({ namespace: z.string() }) }),
  }),
});

export function toRpcError(error: unknown, hasOwnModel: boolean): object {
  const code = isDiskFull(error) ? 'STORAGE_FULL' : errorCode(error);
  const data = error instanceof RequestError ? error.data : code && { code };
  const modelFailure = modelFailureSchema.safeParse(data).data;
  // The agent cannot know whose server it is. A refused key must not look like an expired sign-in.
  if (modelFailure && hasOwnModel)
    modelFailure.nuvikwork.failure.source.namespace = OWN_MODEL_FAILURE_NAMESPACE;
  const details = isRecord(data) && { data: modelFailure ?? data };
  return { code: internalError, message: errorMessage(error), ...details };
}

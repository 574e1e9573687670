import { isRecord } from '#shared/json.ts';
import { resolveAffectedResources } from '../events/acp-content.ts';
import type {
  EngineInteractionResponse,
  EnginePermissionOption,
  EngineQuestionRequest,
} from '../events/engine-interaction.ts';
import {
  fieldsOf,
  HOST_METADATA_KEY,
  metadataOf,
  readEach,
  textOf,
} from '../events/wire-values.ts';
import type { AcpInteractionExchange } from '../events/acp-elicitation.ts';
import { parseEngineInteractionQuestions } from './acp-questions.ts';

export const PERMISSION_METHOD = 'session/request_permission';

export interface InteractionCodecOptions {
  /** The engine's own method for asking questions. */
  questionMethod?: string;
  /** The permission requests of these tools are really questions. */
  permissionQuestionToolNames?: readonly string[];
}

export function createAcpInteractionCodec(options: InteractionCodecOptions = {}) {
  const { questionMethod, permissionQuestionToolNames: questionTools = [] } = options;
  return {
    supportsQuestions: questionMethod !== undefined || questionTools.length > 0,
    /** Returns undefined if the request is no permission request or question. Throws if it is malformed. */
    decode(
      method: string,
      params: unknown,
      fallbackId: string,
    ): AcpInteractionExchange | undefined {
      if (method === questionMethod) return indexedArrayQuestionExchange(params, fallbackId);
      if (method !== PERMISSION_METHOD) return undefined;
      const toolCall = fieldsOf(fieldsOf(params).toolCall);
      const names = [toolCall.kind, metadataOf(toolCall)?.toolName];
      const isQuestion = questionTools.some((name) => names.includes(name));
      const exchange = isQuestion ? nuvikPermissionQuestionExchange : permissionExchange;
      return exchange(fieldsOf(params), fallbackId);
    },
  };
}

type OptionKind = EnginePermissionOption['kind'];

const optionKinds: OptionKind[] = ['allow-once', 'allow-always', 'reject-once', 'reject-always'];
const preferredKinds: Partial<Record<EngineInteractionResponse['action'], OptionKind[]>> = {
  approve: ['allow-once', 'allow-always'],
  answer: ['allow-once', 'allow-always'],
  'approve-always': ['allow-always', 'allow-once'],
  reject: ['reject-once', 'reject-always'],
  'reject-always': ['reject-always', 'reject-once'],
};

function pickOptionId(
  options: EnginePermissionOption[],
  { action }: EngineInteractionResponse,
): string | undefined {
  const offered = (kind: OptionKind) =>
    options.filter((each) => each.kind === kind && each.optionId);
  return preferredKinds[action]?.flatMap(offered)[0]?.optionId;
}

function readOptions(options: unknown): EnginePermissionOption[] {
  return readEach(options, (option) => {
    const fields = fieldsOf(option);
    const kind = optionKinds.find((known) => known === textOf(fields.kind)?.replace('_', '-'));
    return (
      kind && { kind, optionId: textOf(fields.optionId) ?? '', name: textOf(fields.name) ?? '' }
    );
  });
}

function encodeOutcome(options: EnginePermissionOption[], response: EngineInteractionResponse) {
  const optionId = pickOptionId(options, response);
  const updatedInput = 'updatedInput' in response ? response.updatedInput : undefined;
  const metadata = {
    ...response.responseMetadata,
    ...(updatedInput && { [HOST_METADATA_KEY]: { updatedInput } }),
  };
  return {
    outcome: optionId ? { outcome: 'selected', optionId } : { outcome: 'cancelled' },
    ...(Object.keys(metadata).length > 0 && { _meta: metadata }),
  };
}

function permissionExchange(
  params: Record<string, unknown>,
  fallbackId: string,
): AcpInteractionExchange {
  const toolCall = fieldsOf(params.toolCall);
  const toolCallId = textOf(toolCall.toolCallId) ?? fallbackId;
  const title = textOf(toolCall.title);
  const options = readOptions(params.options);
  return {
    request: {
      kind: 'permission',
      interactionId: toolCallId,
      sessionId: textOf(params.sessionId),
      toolCallId,
      toolName:
        textOf(toolCall.name) ?? textOf(metadataOf(toolCall)?.toolName) ?? title ?? 'unknown',
      toolInput: toolCall.rawInput ?? {},
      title,
      toolKind: textOf(toolCall.kind),
      affectedResources: resolveAffectedResources(toolCall),
      options,
      metadata: metadataOf(toolCall) ?? metadataOf(params),
    },
    encode: (response) => encodeOutcome(options, response),
  };
}

function questionRequest(
  questions: unknown,
  interactionId: string,
  keyMode: 'id-or-index' | 'index',
): EngineQuestionRequest {
  return {
    kind: 'question',
    interactionId,
    toolName: 'AskUserQuestion',
    questions: parseEngineInteractionQuestions(questions, interactionId, keyMode),
    toolInput: { questions },
  };
}

function indexedArrayQuestionExchange(params: unknown, fallbackId: string): AcpInteractionExchange {
  if (!isRecord(params)) throw new Error('ACP question params must be an object');
  const interactionId = textOf(params.toolCallId) ?? textOf(params.requestId) ?? fallbackId;
  const request = questionRequest(params.questions, interactionId, 'id-or-index');
  return {
    request,
    encode: (response) =>
      response.action === 'answer'
        ? {
            answers: request.questions.map((each) =>
              [response.answers[each.questionId] ?? []].flat(),
            ),
          }
        : { action: 'cancel' },
  };
}

/** The answers travel beside the outcome, one text for each question's index. */
function nuvikPermissionQuestionExchange(
  params: Record<string, unknown>,
  fallbackId: string,
): AcpInteractionExchange {
  const { toolCallId, rawInput } = fieldsOf(params.toolCall);
  const interactionId = textOf(toolCallId) ?? fallbackId;
  const request = questionRequest(fieldsOf(rawInput).questions, interactionId, 'index');
  const options = readOptions(params.options);
  return {
    request,
    encode(response) {
      if (response.action !== 'answer') return { outcome: { outcome: 'cancelled' } };
      const answers = request.questions.map(({ responseKey, questionId }) => [
        responseKey,
        [response.answers[questionId] ?? []].flat().join(', '),
      ]);
      return { ...encodeOutcome(options, response), answers: Object.fromEntries(answers) };
    },
  };
}

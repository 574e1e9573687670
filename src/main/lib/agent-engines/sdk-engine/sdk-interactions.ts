import { randomUUID } from 'node:crypto';
import type {
  CanUseTool,
  ElicitationAnswer,
  QueryOptions,
  SdkPermissionResult,
} from '#platform/agent-sdk/options.ts';
import { decodeAcpFormElicitation, decodeAcpUrlElicitation } from '../events/acp-elicitation.ts';
import type {
  EngineInteractionDenial,
  EngineInteractionHandler,
  EngineInteractionResponse,
} from '../events/engine-interaction.ts';

const unresolved: EngineInteractionDenial = {
  kind: 'interaction-unresolved',
  message: 'Permission request could not be completed; the tool was not executed.',
  reasonCode: 'engine.permission-interaction-unresolved',
};
const invalid: EngineInteractionDenial = {
  kind: 'interaction-unresolved',
  message: 'Permission response was invalid; the tool was not executed.',
  reasonCode: 'engine.permission-response-invalid',
};
const denialKinds = {
  'user-rejected': 'user-rejected',
  'policy-blocked': 'permission-rule',
  'interaction-unresolved': 'cancelled',
} as const;

export function projectEngineInteractionDenialToDovriSdkResult({
  kind,
  message,
  reasonCode,
  interrupt,
}: EngineInteractionDenial): SdkPermissionResult {
  return {
    behavior: 'deny',
    message: reasonCode ? `[${reasonCode}] ${message}` : message,
    toolDenialKind: interrupt ? 'interrupted' : denialKinds[kind],
    ...(interrupt !== undefined && { interrupt }),
    ...(kind === 'user-rejected' && { decisionClassification: 'user_reject' }),
  };
}

export function responseToSdkResult(
  response: EngineInteractionResponse,
  originalInput?: Record<string, unknown>,
): SdkPermissionResult {
  const deny = projectEngineInteractionDenialToDovriSdkResult;
  switch (response.action) {
    case 'approve':
    case 'approve-always':
    case 'answer':
      return { behavior: 'allow', updatedInput: response.updatedInput ?? originalInput ?? {} };
    case 'reject':
    case 'reject-always':
      return deny(response.denial);
    case 'cancel':
      return deny(response.denial ?? unresolved);
    case 'submit':
    case 'accept':
    case 'decline':
    case 'authenticate':
      return deny(invalid);
  }
}

export function createPermissionCallback(handler: EngineInteractionHandler): CanUseTool {
  return async (toolName, toolInput, { toolUseID: toolCallId, blockedPath, signal }) => {
    const response = await handler(
      {
        kind: 'permission',
        interactionId: toolCallId,
        toolCallId,
        toolName,
        toolInput,
        affectedResources: blockedPath ? [{ path: blockedPath }] : [],
        options: [
          { optionId: 'allow', name: 'Allow', kind: 'allow-once' },
          { optionId: 'reject', name: 'Reject', kind: 'reject-once' },
        ],
      },
      { signal },
    ).catch(() => ({ action: 'cancel' }) as const);
    return responseToSdkResult(response, toolInput);
  };
}

/** ACP took its elicitation records from MCP, so its codec reads the SDK's as well. */
export function createElicitationCallback(
  handler: EngineInteractionHandler,
): NonNullable<QueryOptions['onElicitation']> {
  return async (request, context) => {
    const decode = request.mode === 'url' ? decodeAcpUrlElicitation : decodeAcpFormElicitation;
    const exchange = decode('elicitation/create', request, randomUUID());
    if (!exchange) return { action: 'cancel' };
    return exchange.encode(await handler(exchange.request, context)) as ElicitationAnswer;
  };
}

import { isOrdinaryNativeTool } from '#main/lib/agent-engines/admission/native-tool-policy.ts';
import type {
  EngineInteractionQuestion,
  EngineInteractionRequest,
  EngineInteractionResponse,
  EnginePermissionRequest,
} from '#main/lib/agent-engines/events/engine-interaction.ts';
import type { EngineId } from '#main/lib/agent-engines/events/engine-session.ts';
import {
  normalizeEngineToolInput,
  normalizeEngineToolName,
} from '#shared/agent-engines/native-tools.ts';
import type { CanUseTool } from '#platform/agent-sdk/options.ts';
import { createToolDenial } from '#shared/chat-session/tool-denial.ts';
import { isRecord } from '#shared/json.ts';
import { builtinServerName, builtinToolPrefix } from '#shared/mcp/tool-names.ts';
import {
  coerceAnswer,
  projectToolDenialToEngineResponse,
} from '../sdk-events/engine-events/engine-answers.ts';

interface Context {
  engine: EngineId;
  canUseTool: CanUseTool | undefined;
  signal: AbortSignal;
}

type Question = Omit<EngineInteractionQuestion, 'questionId' | 'responseKey'>;
type Answer = string | string[] | undefined;

/** Answers an engine's request. Its questions and forms are shown to the user as question cards. */
export async function answerEngineInteraction(
  request: EngineInteractionRequest,
  context: Context,
): Promise<EngineInteractionResponse> {
  if (request.kind === 'permission') return decidePermission(request, context.engine);
  // An address that an engine wants opened has no card in which the user could check it.
  if (request.kind === 'elicitation-url') return { action: 'decline' };
  if (request.kind === 'question') {
    const answers = await ask(request.interactionId, request.questions, context);
    if (!answers) return { action: 'cancel' };
    const byId = request.questions.map(({ questionId }, index) => [questionId, answers[index]]);
    return { action: 'answer', answers: Object.fromEntries(byId) };
  }
  const { fields, message } = request;
  const questions = fields.map(({ name, title = name, description, options, type }) => ({
    question: `${message}\n${description ?? title}`,
    header: title,
    options,
    multiSelect: type === 'array',
  }));
  const answers = await ask(request.interactionId, questions, context);
  if (!answers) return { action: 'decline' };
  const values = Object.fromEntries(
    fields.map((field, index) => [field.name, coerceAnswer(field, answers[index])]),
  );
  const isComplete = fields.every(({ name, required }) => !required || values[name] !== undefined);
  return isComplete ? { action: 'submit', values } : { action: 'decline' };
}

/**
 * The host's tools are authorised when they are called. An engine's own tools are refused, because they would
 * act outside the sandbox, the hooks and the deletion guard.
 */
function decidePermission(
  { toolName, toolInput }: EnginePermissionRequest,
  engine: EngineId,
): EngineInteractionResponse {
  const name = normalizeEngineToolName(engine, toolName, [builtinServerName]);
  const isHarmless =
    name !== 'WebFetch' &&
    name !== 'Agent' &&
    isOrdinaryNativeTool(name, normalizeEngineToolInput(engine, name, toolInput));
  if (name.startsWith(builtinToolPrefix) || isHarmless) return { action: 'approve' };
  const advice = `Use the tools of the ${builtinServerName} server instead.`;
  return projectToolDenialToEngineResponse(createToolDenial('policy-blocked', advice));
}

/** Returns one answer for each question, as option values. Returns undefined if the user did not answer. */
async function ask(
  toolUseID: string,
  questions: readonly Question[],
  { canUseTool, signal }: Context,
): Promise<Answer[] | undefined> {
  const context = { signal, toolUseID, parentToolUseId: null };
  const decision = await canUseTool?.('AskUserQuestion', { questions }, context);
  const answers = decision?.behavior === 'allow' ? decision.updatedInput?.answers : undefined;
  if (!isRecord(answers)) return undefined;
  return questions.map(({ question, options }, index) => {
    const answer = answers[index] ?? answers[question];
    const toValue = (label: string): string =>
      options.find((option) => option.label === label)?.value ?? label;
    if (Array.isArray(answer)) return answer.map(String).map(toValue);
    return typeof answer === 'string' ? toValue(answer) : undefined;
  });
}

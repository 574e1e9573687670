import { t } from '#main/lib/desktop/language.ts';
import { isShellTool } from '#main/lib/permissions/policy/shell-verdict.ts';
import { describeOutside } from '#main/lib/security/outside-approval.ts';
import type { PendingInteraction } from '#shared/chat-session/interactions.ts';
import { SESSION_METHOD } from '#shared/cloud-sessions/protocol.ts';
import type { JsonRpcRequest } from '#shared/embedded-apps/json-rpc.ts';
import { pagesConfirmationPresentation } from '#shared/pages/access.ts';
import { buildFrameMeta } from '../frame-records.ts';
import { cleanMessageBody, type ProjectionContext } from '../projection-context.ts';
import { projectToolPreview } from '../tool-preview.ts';

type UnsupportedReason =
  | 'RESPONSE_IN_PROGRESS'
  | 'UNSUPPORTED_RESPONSE'
  /** The window has a form for it. */
  | 'REQUIRES_FORM'
  /** The user would decide on something that is not shown whole. */
  | 'INSUFFICIENT_DISPLAY';

export interface Answerability {
  answerSupported: boolean;
  unsupportedReason: UnsupportedReason | null;
}

/** How the parts of a request are named where other devices read them. */
export type RemoteKind = 'ask' | 'permission' | 'confirmation' | 'budget';

export const remoteKinds = {
  question: 'ask',
  permission: 'permission',
  'repeated-tool': 'permission',
  confirmation: 'confirmation',
  budget: 'budget',
} as const satisfies Record<PendingInteraction['kind'], RemoteKind>;

/** The ids of the options that a request offers. */
export const answerOptions = { allow: 'allow', allowTask: 'allow-task', deny: 'deny' } as const;

/** A request as other devices see it. */
export interface RequestToolCall {
  toolCallId: string;
  title: string;
  rawInput?: unknown;
  content?: { type: 'content'; content: { type: 'text'; text: string } }[];
  _meta: Record<string, unknown>;
}

export interface RequestFrame extends JsonRpcRequest {
  params: Record<string, unknown> & { sessionId: string; toolCall: RequestToolCall };
}

/** The longest questions that the window for tasks on other computers accepts. */
const maxQuestionsLength = 32_000;
/** Nobody reads more on a phone before they decide. */
const maxApprovalLength = 8000;
const questionTool = 'AskUserQuestion';

interface Shown {
  toolCall: RequestToolCall;
  /** Whether everything is shown that the user has to know. */
  isWhole: boolean;
}

/** Makes the request with which a question or an approval is put to the user on other devices. */
export function buildRequestFrame(
  interaction: PendingInteraction,
  context: ProjectionContext,
  { canExplain }: { canExplain: boolean },
): { frame: RequestFrame; unsupportedReason: UnsupportedReason | null } {
  const { interactionKey: id, kind, payload, surfaceDetails } = interaction;
  const { toolCall, isWhole } =
    kind === 'question'
      ? describeQuestions(interaction, context)
      : describeApproval(interaction, context, canExplain);
  const unsupportedReason =
    payload?.presentation === pagesConfirmationPresentation
      ? 'REQUIRES_FORM'
      : isWhole
        ? null
        : 'INSUFFICIENT_DISPLAY';
  const meta = buildFrameMeta(context)?.dovri;
  const answerability: Answerability = {
    answerSupported: unsupportedReason === null,
    unsupportedReason,
  };
  const coverage = surfaceDetails?.taskCoverage;
  const options = [
    {
      optionId: answerOptions.allow,
      kind: 'allow_once',
      name: t('channels.permission.actionAllow'),
    },
    ...(coverage === undefined
      ? []
      : [
          {
            optionId: answerOptions.allowTask,
            kind: 'allow_always',
            name: cleanMessageBody(coverage, context),
          },
        ]),
    {
      optionId: answerOptions.deny,
      kind: 'reject_once',
      name: t('channels.permission.actionDeny'),
    },
  ];
  const { sessionId } = context;
  const _meta = { dovri: { ...meta, ...answerability } };
  const params = { sessionId, toolCall, options, _meta };
  return {
    frame: { jsonrpc: '2.0', id, method: SESSION_METHOD.ask, params },
    unsupportedReason,
  };
}

function describeQuestions(
  { interactionId: toolCallId, questions = [] }: PendingInteraction,
  context: ProjectionContext,
): Shown {
  const clean = (text: string): string => cleanMessageBody(text, context);
  const shown = questions.map(({ question, header, options, multiSelect }) => ({
    question: clean(question),
    header: clean(header),
    options: options.map(({ label, description }) => ({
      label: clean(label),
      description: clean(description),
    })),
    multiSelect,
    allowCustomInput: true,
  }));
  // Options that differ only in what is hidden cannot be told apart.
  const isClear = questions.every(
    ({ options }, index) => countLabels(options) === countLabels(shown[index]!.options),
  );
  const isWhole = isClear && JSON.stringify(shown).length <= maxQuestionsLength;
  const rawInput = isWhole
    ? { questions: shown }
    : projectToolPreview(shown, context, questionTool);
  const _meta = { toolName: questionTool, dovri: { permissionKind: 'ask' } };
  return { toolCall: { toolCallId, title: questionTool, rawInput, _meta }, isWhole };
}

function countLabels(options: readonly { label: string }[]): number {
  return new Set(options.map(({ label }) => label)).size;
}

function describeApproval(
  interaction: PendingInteraction,
  context: ProjectionContext,
  canExplain: boolean,
): Shown {
  const { interactionId: toolCallId, kind, toolName, surfaceDetails } = interaction;
  const described = surfaceDetails && describeOutside(interaction, maxApprovalLength);
  const title = surfaceDetails?.title ?? t('channels.permission.budgetTitle');
  // In blocks of their own, so that the subject cannot pose as the notes.
  const content = [described?.subject, described?.notes].flatMap((text) =>
    text ? [{ type: 'content' as const, content: { type: 'text' as const, text } }] : [],
  );
  const isExplained =
    canExplain &&
    kind === 'permission' &&
    isShellTool(toolName) &&
    surfaceDetails?.form === undefined;
  return {
    toolCall: {
      toolCallId,
      title: cleanMessageBody(title, context),
      // The input itself stays here, so that no device shows it in place of the description.
      ...(isExplained && { rawInput: { intentState: 'pending' } }),
      ...(content.length > 0 && { content }),
      _meta: { toolName, dovri: { permissionKind: remoteKinds[kind] } },
    },
    isWhole: kind === 'budget' || described !== undefined,
  };
}

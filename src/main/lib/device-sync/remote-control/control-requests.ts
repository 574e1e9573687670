import { t } from '#main/lib/desktop/language.ts';
import { isRecord } from '#shared/json.ts';

/** A request of the remote client. */
export interface ControlRequest {
  subtype: string;
  requestId: string;
  request: Record<string, unknown>;
}

/** Returns undefined for any other message. */
export function parseControlRequest(message: unknown): ControlRequest | undefined {
  if (!isRecord(message) || message.type !== 'control_request') return undefined;
  const requestId = message.request_id || message.requestId;
  const request = isRecord(message.request) ? message.request : message;
  const subtype = request.subtype ?? message.subtype;
  const isValid = typeof requestId === 'string' && requestId && typeof subtype === 'string';
  return isValid && subtype ? { subtype, requestId, request } : undefined;
}

export function buildControlSuccess(requestId: string, result?: object): object {
  const response = { subtype: 'success', request_id: requestId, ...(result && { result }) };
  return { type: 'control_response', response };
}

export function buildControlError(requestId: string, message: string): object {
  const response = { subtype: 'error', request_id: requestId, error: message };
  return { type: 'control_response', response };
}

interface ToolDisplay {
  title?: string;
  name?: string;
  description?: string;
}

/** Asks the remote client whether a tool call may run. */
export function buildCanUseToolRequest(
  toolUseId: string,
  toolName: string,
  input: unknown,
  details?: Record<string, unknown>,
  display: ToolDisplay = {},
) {
  const detailsTitle = typeof details?.title === 'string' ? details.title : undefined;
  const title = display.title ?? detailsTitle ?? toolName;
  return {
    ephemeral: false,
    payload: {
      type: 'control_request',
      request_id: toolUseId,
      uuid: `control-request:${toolUseId}`,
      request: {
        subtype: 'can_use_tool',
        tool_name: toolName,
        input,
        tool_use_id: toolUseId,
        title,
        display_name: display.name ?? title,
        ...(display.description !== undefined && { description: display.description }),
        ...(details && { details }),
      },
    },
  };
}

/** The answers to the question about a turn's tool calls. */
export const BUDGET_OPTION_DEFS = [
  { choice: 'continue', label: 'remoteControl.budget.continue' },
  { choice: 'abort', label: 'remoteControl.budget.stop' },
] as const;

/** Asks whether a turn may go on that has made many tool calls. */
export function buildBudgetQuestion({
  recentTools = [],
  threshold,
  toolCallCount,
}: {
  recentTools?: readonly string[];
  threshold: number;
  toolCallCount: number;
}) {
  const names = recentTools.slice(-5).join(', ');
  const recent = names && t('remoteControl.budget.recentSuffix', { recent: names });
  return {
    question: t('remoteControl.budget.question', { threshold, count: toolCallCount, recent }),
    header: t('remoteControl.budget.header'),
    options: BUDGET_OPTION_DEFS.map(({ label }) => ({ label: t(label) })),
    multiSelect: false,
  };
}

interface CardOption {
  label: string;
  approved: boolean;
  /** The input with which the tool goes on. */
  updatedInput?: Record<string, unknown>;
}

/** Returns the question with which a tool asks the user for an authorisation, if its metadata has one. */
export function extractRcCard(
  metadata: unknown,
): { question: string; options: CardOption[]; header: string; kind: string } | undefined {
  const card = isRecord(metadata) ? metadata.rcCard : undefined;
  if (!isRecord(card) || typeof card.question !== 'string' || !Array.isArray(card.options))
    return undefined;
  const options = card.options.filter(isRecord).flatMap((option): CardOption | [] => {
    const { label, updatedInput } = option;
    if (typeof label !== 'string') return [];
    const approved = option.approved === true;
    const hasInput = approved && isRecord(updatedInput);
    return { label, approved, ...(hasInput && { updatedInput: { ...updatedInput } }) };
  });
  if (options.length === 0) return undefined;
  const { question, header, kind } = card;
  return {
    question,
    options,
    header: typeof header === 'string' ? header : 'Authorization',
    kind: typeof kind === 'string' ? kind : 'connector_pat',
  };
}

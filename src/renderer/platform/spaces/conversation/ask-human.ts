import * as z from 'zod/mini';
import { CodedError } from '#shared/errors.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import type { SpaceInteraction, SpaceMessage } from '#shared/spaces/conversation.ts';

/** A question of an agent to the members of a space. */
export interface AskHumanCard {
  /** Names the output that the answer fills. */
  outputId: string;
  /** The A2UI document that describes the question. */
  a2ui: string;
}

type CardMessage = Pick<SpaceMessage, 'contentType' | 'visibility'> & {
  messageStatus?: string;
  structuredContent?: string;
};

const maxReplyBytes = 65_536;
const cancelNotification = '{"jsonrpc":"2.0","method":"session/cancel"}';

/** Returns the open question that a message holds, if any. */
export function readAskHumanStructuredContent({
  contentType,
  visibility,
  messageStatus = 'final',
  structuredContent,
}: CardMessage): AskHumanCard | undefined {
  const isReadable =
    contentType === 'text/agent' && visibility === 'active' && messageStatus === 'final';
  if (!isReadable || !structuredContent) return undefined;
  try {
    const card = readLines(structuredContent).findLast(({ a2ui }) => typeof a2ui === 'string');
    const { data } = z.safeParse(cardSchema, card);
    return data && { outputId: data.action.interaction.output_id, a2ui: data.a2ui };
  } catch {
    return undefined;
  }
}

const cardSchema = z.object({
  a2ui: z.string(),
  action: z.object({
    submit_protocol: z.literal('ask_human/v2'),
    interaction: z.object({ output_id: z.string().check(z.minLength(1)) }),
  }),
});

function readLines(structuredContent: string): Record<string, unknown>[] {
  const binary = atob(structuredContent);
  if (btoa(binary) !== structuredContent) throw new Error('The content is not canonical Base64');
  const bytes = Uint8Array.from(binary, (character) => character.charCodeAt(0));
  return new TextDecoder('utf-8', { fatal: true })
    .decode(bytes)
    .split('\n')
    .filter((line) => line.trim() !== '')
    .map((line) => {
      const value: unknown = JSON.parse(line);
      if (!isRecord(value)) throw new Error('The content has a line that is no object');
      return value;
    });
}

/** Returns the labels of the fields in an A2UI document by the data paths that the fields write. */
export function readA2uiPathLabels(a2ui: string): Map<string, string> {
  const labels = new Map<string, string>();
  for (const { label, value } of listA2uiComponents(a2ui)) {
    const path = isRecord(value) ? value['@path'] : undefined;
    if (typeof label === 'string' && typeof path === 'string') labels.set(path, label);
  }
  return labels;
}

/** Returns the components of an A2UI document, which is one JSON value or JSON lines. */
function listA2uiComponents(a2ui: string): Record<string, unknown>[] {
  return readA2uiMessages(a2ui)
    .filter(isRecord)
    .flatMap(({ createSurface, updateComponents }) => [createSurface, updateComponents])
    .flatMap((change) => (isRecord(change) ? change.components : undefined))
    .filter(isRecord);
}

function readA2uiMessages(a2ui: string): unknown[] {
  const lines = a2ui.split('\n').filter((line) => line.trim() !== '');
  const whole = parseJson(a2ui);
  const value = whole === undefined ? lines.map((line) => parseJson(line)) : whole;
  if (Array.isArray(value)) return value.includes(undefined) ? [] : value;
  return isRecord(value) && Array.isArray(value.messages) ? value.messages : [value];
}

const notificationSchema = z.object({
  jsonrpc: z.literal('2.0'),
  method: z.literal('session/cancel'),
});
const responseSchema = z.object({
  jsonrpc: z.literal('2.0'),
  id: z.union([z.string(), z.number()]),
  result: z.object({
    outcome: z.discriminatedUnion('outcome', [
      z.object({ outcome: z.literal('selected'), optionId: z.string() }),
      z.object({ outcome: z.literal('cancelled') }),
    ]),
    _meta: z.optional(
      z.object({
        answers: z.optional(
          z.array(z.object({ questionId: z.string(), values: z.array(z.string()) })),
        ),
      }),
    ),
  }),
});

export interface AskHumanReply {
  /** The id of the request that the message answers. */
  requestId: string | number;
  reply: SpaceInteraction['reply'];
}

/**
 * Reads the answer to a question from a JSON-RPC message. Returns undefined for the notification that cancels the session.
 * Throws unless the message is written exactly as the agents of a space expect it.
 */
export function parseAskHumanRpcMessage(text: string): AskHumanReply | undefined {
  if (new TextEncoder().encode(text).length > maxReplyBytes) throw new CodedError('INVALID_INPUT');
  const value: unknown = JSON.parse(text);
  if (z.safeParse(notificationSchema, value).success) {
    if (text !== cancelNotification) throw new CodedError('INVALID_INPUT');
    return undefined;
  }
  // The schema leaves other keys out and sets the order of those that remain.
  const response = z.parse(responseSchema, value);
  const { id: requestId, result } = response;
  const { outcome, _meta } = result;
  const answers = _meta?.answers;
  const isSubmitted = outcome.outcome === 'selected' && outcome.optionId === 'submit';
  const canonical = { jsonrpc: '2.0', id: requestId, result: answers ? result : { outcome } };
  if ((answers && !isSubmitted) || JSON.stringify(canonical) !== text) {
    throw new CodedError('INVALID_INPUT');
  }
  if (answers) return { requestId, reply: { kind: 'question', answers } };
  if (outcome.outcome === 'cancelled') return { requestId, reply: { kind: 'cancel' } };
  return { requestId, reply: { kind: 'select', optionId: outcome.optionId } };
}

const fieldErrorSchema = z.object({
  field: z.string(),
  path: z.string(),
  code: z.string(),
  message: z.string(),
});
export type AskHumanFieldError = z.infer<typeof fieldErrorSchema>;

const submissionSchema = z.object({
  outputId: z.optional(z.string()),
  code: z.optional(z.string()),
  state: z.optional(z.string()),
  fieldErrors: z.optional(z.array(fieldErrorSchema)),
});

export type AskHumanOutcome =
  | { kind: 'accepted' | 'conflict' | 'forbidden' | 'unknown' }
  | { kind: 'invalid'; errors: AskHumanFieldError[] };

/** Says what has become of an answer that the page has submitted for `outputId`. */
export function mapAskHumanSubmissionResult({
  status,
  body,
  outputId,
}: {
  status: number;
  body: Uint8Array;
  outputId: string;
}): AskHumanOutcome {
  if (status === 401 || status === 403) return { kind: 'forbidden' };
  const { data } = z.safeParse(submissionSchema, parseJson(new TextDecoder().decode(body)));
  if (data?.outputId !== undefined && data.outputId !== outputId) return { kind: 'unknown' };
  if (status === 202) {
    const isAccepted =
      outputId !== '' &&
      data?.outputId === outputId &&
      data.code === 'SUBMISSION_ACCEPTED' &&
      data.state === 'ANSWERED';
    return { kind: isAccepted ? 'accepted' : 'unknown' };
  }
  if (status === 400) {
    const { code, fieldErrors = [] } = data ?? {};
    return { kind: 'invalid', errors: code === 'INVALID_SUBMISSION' ? fieldErrors : [] };
  }
  return { kind: status === 409 ? 'conflict' : 'unknown' };
}

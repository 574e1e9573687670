import { createHash } from 'node:crypto';
import * as z from 'zod';
import {
  type AgentAttachmentInput,
  normalizeAgentAttachmentInput,
} from '#main/lib/chat-sessions/agent-input/attachment-input.ts';
import {
  agentInteraction,
  agentResponseErrorCodes,
  agentResponseIncompleteReasons,
} from '#shared/apps/agents/response-events.ts';
import {
  isGeneratedJsonValue,
  matchesDescriptor,
} from '#shared/apps/descriptors/schema-descriptors.ts';
import { AgentCapabilityError, readExactRecord } from '#shared/apps/errors.ts';
import { NUVIKWORK_RUNTIME_VERSION } from '#shared/apps/versions.ts';
import { canonicalJson, isRecord, parseJson } from '#shared/json.ts';
import { contentImageSchema } from '#shared/messages/agent-content-records.ts';

const maxReferenceLength = 256;
const maxContentRefs = 100;
const maxContextBytes = 65_536;

const filled = z.string().min(1);
const isFilled = (text: string): boolean => text.trim() !== '';
const reference = z.string().max(maxReferenceLength).refine(isFilled);
/** Has no limit, because it may be a path. */
const resourceId = z.string().refine(isFilled);
const date = z.string().refine((text) => !Number.isNaN(Date.parse(text)));
const json = z.unknown().refine((value) => isGeneratedJsonValue(value));

/** Says who answers: the host's own agent, or one exact definition of an application's agent. */
export const agentAcceptanceSchema = z.union([
  z.strictObject({ source: z.literal('host') }),
  z.strictObject({
    source: z.literal('app'),
    id: reference,
    version: reference,
    digest: z.string().regex(/^[\da-f]{64}$/),
  }),
]);
export type AgentAcceptanceSnapshot = z.infer<typeof agentAcceptanceSchema>;

const resourceKinds = ['image', 'file', 'resource'] as const;

const attachment = z.custom<AgentAttachmentInput>((value) => {
  try {
    return isRecord(value) && Boolean(normalizeAgentAttachmentInput(value as never));
  } catch {
    return false;
  }
});

const inputPart = z.union([
  z.strictObject({ type: z.literal('input_text'), text: filled }),
  contentImageSchema,
  attachment.refine(({ type }) => type === 'input_image' || type === 'input_file'),
]);

export const agentInputItemSchema = z.union([
  z.strictObject({
    type: z.literal('message'),
    role: z.literal('user'),
    content: z.array(inputPart).min(1),
  }),
  z.strictObject({
    type: z.literal('resource'),
    resource: z.looseObject({
      providerId: resourceId,
      id: resourceId,
      kind: z.enum(resourceKinds),
    }),
  }),
]);
export type AgentInputItem = z.infer<typeof agentInputItemSchema>;

const outputPart = z.union([
  z.strictObject({
    type: z.literal('output_text'),
    text: z.string(),
    annotations: z.array(z.looseObject({ type: filled })),
  }),
  z.strictObject({ type: z.literal('refusal'), reason: filled }),
]);

export const agentOutputItemSchema = z.discriminatedUnion('type', [
  z.strictObject({
    id: filled,
    type: z.literal('message'),
    role: z.literal('assistant'),
    status: z.enum(['in_progress', 'completed', 'incomplete']),
    content: z.array(outputPart).min(1),
  }),
  z.strictObject({
    id: filled,
    type: z.literal('tool_call'),
    name: filled,
    status: z.enum(['in_progress', 'completed', 'failed']),
    summary: z.string().optional(),
  }),
  z.strictObject({
    id: filled,
    type: z.literal('artifact'),
    artifact: z.looseObject({ id: filled, name: filled }),
  }),
]);
export type AgentOutputItem = z.infer<typeof agentOutputItemSchema>;

interface PendingInteraction {
  readonly id: string;
  readonly createdAt: string;
  readonly expiresAt?: string;
  readonly type: 'user_question' | 'permission' | 'tool_budget';
  readonly question?: Readonly<Record<string, unknown>>;
}

/** A stored interaction must be answerable, which its event does not have to say. */
const pendingInteraction = z.custom<PendingInteraction>((value) => {
  if (!matchesDescriptor(value, agentInteraction, NUVIKWORK_RUNTIME_VERSION)) return false;
  const { createdAt, expiresAt, question } = value as PendingInteraction;
  if (![createdAt, expiresAt ?? createdAt].every((text) => date.safeParse(text).success)) {
    return false;
  }
  if (question?.type === 'text') return Number(question.maxLength) >= 1;
  if (question?.type !== 'multi_select') return true;
  const [minItems, maxItems] = [Number(question.minItems), Number(question.maxItems)];
  return maxItems >= 1 && minItems <= maxItems && maxItems <= (question.options as []).length;
});

export const agentResponseStatuses = [
  'queued',
  'in_progress',
  'waiting_interaction',
  'cancelling',
  'completed',
  'failed',
  'cancelled',
  'incomplete',
] as const;
export type AgentResponseStatus = (typeof agentResponseStatuses)[number];

const terminalStatuses: readonly AgentResponseStatus[] = [
  'completed',
  'failed',
  'cancelled',
  'incomplete',
];

/** A response in one of these states never changes again. */
export function isTerminalStatus(status: AgentResponseStatus): boolean {
  return terminalStatuses.includes(status);
}

const contentRefSchema = z.strictObject({ contentId: reference, version: reference });
export type AgentContentRef = z.infer<typeof contentRefSchema>;

export const agentResponseSchema = z.strictObject({
  id: filled,
  sessionId: filled,
  agent: agentAcceptanceSchema,
  status: z.enum(agentResponseStatuses),
  createdAt: date,
  startedAt: date.optional(),
  completedAt: date.optional(),
  pendingInteraction: pendingInteraction.optional(),
  context: json.optional(),
  contentRefs: z.array(contentRefSchema).optional(),
  input: z.array(agentInputItemSchema),
  output: z.array(agentOutputItemSchema),
  error: z
    .strictObject({
      code: z.enum(agentResponseErrorCodes),
      message: z.string(),
      param: filled.optional(),
    })
    .optional(),
  incompleteDetails: z.strictObject({ reason: z.enum(agentResponseIncompleteReasons) }).optional(),
  /** The number of the newest stored event. "response.created" has 1. */
  latestSequenceNumber: z.int().min(1),
});
export type AgentResponse = z.infer<typeof agentResponseSchema>;

/** Whose responses belong together: those of one session of an application, for one person. */
export interface AgentResponseScope {
  readonly kind: 'app_session';
  readonly appId: string;
  readonly runtimeInstanceId: string;
  readonly principalType: string;
  readonly principalId: string;
  readonly agent: AgentAcceptanceSnapshot;
  readonly appSessionId: string;
  /** Names the scope in the database. */
  readonly key: string;
}

const scopeKeySchema = z.strictObject({
  kind: z.literal('app_session'),
  appId: filled,
  runtimeInstanceId: filled,
  principal: z.strictObject({ type: filled, id: filled }),
  agent: agentAcceptanceSchema,
  appSessionId: filled,
});

export function createAgentResponseResourceScopeKey(
  scope: Omit<AgentResponseScope, 'key'>,
): string {
  const { principalType, principalId, ...rest } = scope;
  return canonicalJson({ ...rest, principal: { type: principalType, id: principalId } });
}

/** Reads a scope back from its key. Throws if the key is not one that we write. */
export function parseAgentResponseScope(key: string): AgentResponseScope {
  const { data } = scopeKeySchema.safeParse(parseJson(key));
  if (!data || canonicalJson(data) !== key) {
    throw new Error('Invalid Agent Response resource scope key');
  }
  const { principal, ...rest } = data;
  return { ...rest, principalType: principal.type, principalId: principal.id, key };
}

/** The worker that asks, and for whom. */
export interface AgentBinding {
  readonly appId: string;
  readonly runtimeInstanceId: string;
  readonly generation: number;
  readonly principal: { readonly type: string; readonly id: string };
}

interface ResponseContext {
  readonly binding: AgentBinding;
  readonly agent: AgentAcceptanceSnapshot & { readonly scope?: AgentBinding };
  readonly appSessionId: string;
}

/** Returns the scope of a session's responses. They outlive the worker that asked for them. */
export function createAppSessionAgentResponseScope(context: ResponseContext): AgentResponseScope {
  const { binding, agent, appSessionId } = context;
  const { scope: registration, ...acceptance } = agent;
  const isConsistent =
    appSessionId !== '' &&
    (acceptance.source === 'host' ||
      (registration !== undefined && canonicalJson(registration) === canonicalJson(binding)));
  if (!isConsistent) throw new Error('App Session Agent Response binding is inconsistent');
  const { appId, runtimeInstanceId, principal } = binding;
  const scope = {
    kind: 'app_session',
    appId,
    runtimeInstanceId,
    principalType: principal.type,
    principalId: principal.id,
    agent: acceptance,
    appSessionId,
  } as const;
  return { ...scope, key: createAgentResponseResourceScopeKey(scope) };
}

export function assertResourceRef(value: unknown, path: string): void {
  const { providerId, id, kind } = isRecord(value) ? value : {};
  if (![providerId, id].every((text) => typeof text === 'string' && text.trim() !== '')) {
    const message = 'resource providerId and id must not be empty';
    throw new AgentCapabilityError('INVALID_REQUEST', message, { param: path });
  }
  if (resourceKinds.some((known) => known === kind)) return;
  const message = 'resource kind is not supported';
  throw new AgentCapabilityError('INVALID_REQUEST', message, { param: `${path}.kind` });
}

export function normalizeAgentResponseContentRefs(value: unknown): readonly AgentContentRef[] {
  if (!Array.isArray(value) || value.length > maxContentRefs) {
    throw new AgentCapabilityError('INVALID_REQUEST', 'Invalid requested Content size');
  }
  const known = new Set<string>();
  const refs = value.map((entry) => {
    const { data } = contentRefSchema.safeParse(readExactRecord(entry, ['contentId', 'version']));
    if (!data || known.has(data.contentId)) {
      throw new AgentCapabilityError('INVALID_REQUEST', 'Invalid requested Content reference');
    }
    known.add(data.contentId);
    return Object.freeze(data);
  });
  return Object.freeze(refs);
}

/** Checks what an application adds to its request for its own use. */
export function assertAgentInputContext(input: readonly AgentInputItem[], context?: unknown): void {
  if (context === undefined) return;
  if (!isGeneratedJsonValue(context)) {
    throw new AgentCapabilityError('INVALID_REQUEST', 'Session input context must be JSON');
  }
  if (Buffer.byteLength(JSON.stringify({ input, context })) <= maxContextBytes) return;
  const message = `Session input context exceeds ${maxContextBytes} bytes`;
  throw new AgentCapabilityError('INVALID_REQUEST', message);
}

/**
 * Returns a digest that is equal for equal requests. It is stored, so its form never changes: each part is preceded by
 * its length, so that no two requests share their text.
 */
export function createAgentResponseRequestDigest(
  agent: AgentAcceptanceSnapshot,
  input: readonly AgentInputItem[],
  context?: unknown,
  contentRefs?: readonly AgentContentRef[],
): string {
  return digestParts([agent, input, ...optionParts(context, contentRefs)]);
}

/** Tells two requests with the same input but other options apart. */
export function createAgentResponseOptionsFingerprint(
  context?: unknown,
  contentRefs?: readonly AgentContentRef[],
): string {
  return digestParts(optionParts(context, contentRefs));
}

function optionParts(context: unknown, contentRefs?: readonly AgentContentRef[]): unknown[] {
  return [
    ...(context === undefined ? [] : [context]),
    ...(contentRefs ? [{ contentRefs: normalizeAgentResponseContentRefs(contentRefs) }] : []),
  ];
}

function digestParts(parts: readonly unknown[]): string {
  const hash = createHash('sha256');
  for (const part of parts) {
    const bytes = Buffer.from(canonicalJson(part));
    hash.update(`${bytes.length}:`).update(bytes);
  }
  return hash.digest('hex');
}

const cursorSchema = z.strictObject({ version: z.literal(1), createdAt: date, id: filled });

export function encodeAgentResponseListCursor({
  createdAt,
  id,
}: {
  createdAt: string;
  id: string;
}): string {
  return Buffer.from(JSON.stringify({ version: 1, createdAt, id })).toString('base64url');
}

export function decodeAgentResponseListCursor(cursor: string): { createdAt: string; id: string } {
  const { data } = cursorSchema.safeParse(parseJson(Buffer.from(cursor, 'base64url').toString()));
  if (!data || encodeAgentResponseListCursor(data) !== cursor) {
    throw new Error('Invalid Agent Response list cursor');
  }
  return { createdAt: data.createdAt, id: data.id };
}

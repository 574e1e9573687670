import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { assertLocalIdentityScope, getChatIdentityScope } from '#main/auth/identity/scope.ts';
import { createNuvikWorkApiConfig } from '#main/lib/config/product-api/api-config.ts';
import type { StoredMessage } from '#main/lib/data/messages/stored-message.ts';
import { withHistoryMessagesAfterUserMessage } from '#main/lib/data/messages/history-iteration.ts';
import { IS_LOCAL_IDENTITY_PHASE1A } from '#shared/identity-phase.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import { lazyCallToolName } from '#shared/mcp/permission-invocation.ts';
import { builtinToolPrefix } from '#shared/mcp/tool-names.ts';
import { publicationSchema } from '#shared/pages/records.ts';
import { normalizePageDomain } from './page-records.ts';
import { pageToolNames } from './page-tool-names.ts';

/** Proof that a page was published. */
export interface PublicationReceipt {
  domain: string;
  version: string;
  url: string;
}

export interface PublicationOutcome {
  publication?: PublicationReceipt;
  failed: boolean;
}

/** The tools that publish, and those that call another tool by name. */
const receiptTools = {
  names: [pageToolNames.publish, builtinToolPrefix + pageToolNames.publish],
  wrappers: [lazyCallToolName, builtinToolPrefix + lazyCallToolName],
};
const finishedStates = ['output-available', 'output-error', 'result'];

/** Returns the page that the turn after a user message has published, and whether publishing failed. */
export function readTurnPublication(question: {
  chatId: string;
  subChatId: string;
  userMessageId: string;
}): PublicationOutcome | undefined {
  return withHistoryMessagesAfterUserMessage({ ...question, receiptTools }, readOutcome);
}

/** Reads the messages of one turn. A later turn in the same list does not count. */
export function readOutcome(
  messages: Iterable<Pick<StoredMessage, 'role' | 'parts' | 'metadata'>>,
): PublicationOutcome {
  let traceId: unknown;
  let isTraceClosed = false;
  let isTraceComplete = false;
  let hasFailedMessage = false;
  let hasFailedCall = false;
  let publication: PublicationReceipt | undefined;
  for (const { role, parts, metadata } of messages) {
    if (role === 'user') {
      if (!traceId) break;
      isTraceClosed = true;
    }
    if (role !== 'assistant') continue;
    traceId ||= metadata.traceId;
    const isOfTrace = Boolean(traceId) && metadata.traceId === traceId;
    if (isTraceClosed && !isOfTrace) continue;
    hasFailedMessage ||= metadata.status === 'failed' || metadata.status === 'cancelled';
    isTraceComplete ||=
      isOfTrace && metadata.status === 'completed' && metadata.taskStatus === 'completed';
    for (const part of parts.filter((each: unknown) => isFinishedPublishCall(each)) as ToolCall[]) {
      if (isFailedCall(part)) hasFailedCall ||= isOfTrace;
      else publication = publicationFromOutput(part.output ?? part.result) ?? publication;
    }
  }
  const failed = hasFailedMessage || (isTraceComplete && hasFailedCall && !publication);
  return { ...(publication && { publication }), failed };
}

type ToolCall = Record<string, unknown>;

function isFinishedPublishCall(part: unknown): part is ToolCall {
  return isPagesPublish(part) && finishedStates.includes(String((part as ToolCall).state));
}

/** Returns whether a message part is a call of the publishing tool, directly or through a wrapper. */
export function isPagesPublish(part: unknown): boolean {
  if (!isRecord(part) || typeof part.type !== 'string') return false;
  const { type, toolName, input } = part;
  const isToolPart = type === 'dynamic-tool' || type.startsWith('tool-');
  const name = type === 'dynamic-tool' ? toolName : type.replace(/^tool-/, '');
  if (!isToolPart || typeof name !== 'string') return false;
  if (!receiptTools.wrappers.includes(name)) return receiptTools.names.includes(name);
  const wrapped = isRecord(input) ? input.toolName : undefined;
  return typeof wrapped === 'string' && receiptTools.names.includes(wrapped.replace(/^tool-/, ''));
}

function isFailedCall({ state, errorText, output, result }: ToolCall): boolean {
  const answer = output ?? result;
  const isErrorResult = isRecord(answer) && 'content' in answer && answer.isError === true;
  return state === 'output-error' || Boolean(errorText) || isErrorResult;
}

/** Reads the receipt from a tool's output, which may wrap it in content blocks. */
function publicationFromOutput(output: unknown): PublicationReceipt | undefined {
  const direct = parsePublication(output);
  if (direct) return direct;
  const content = isRecord(output) ? output.content : output;
  if (!Array.isArray(content)) return undefined;
  return content
    .map((block: unknown) => (isRecord(block) ? parsePublication(block.text) : undefined))
    .findLast((receipt) => receipt !== undefined);
}

/** Returns the receipt if the value is one, as a record or as JSON. */
export function parsePublication(value: unknown): PublicationReceipt | undefined {
  const { data } = publicationSchema.safeParse(
    typeof value === 'string' ? parseJson(value) : value,
  );
  const domain = normalizePageDomain(data?.domain);
  return data && domain ? { domain, version: data.version, url: data.url } : undefined;
}

/** Returns a key that changes with the account, the identity and the endpoint, or null if nobody is signed in. */
export function readPublicationScope(): string | null {
  const scope = getChatIdentityScope() ?? null;
  if (IS_LOCAL_IDENTITY_PHASE1A) {
    if (!scope) return null;
    assertLocalIdentityScope(scope);
  }
  const snapshot = getAuthManagerV2().getAuthRuntimeContextSnapshot();
  if (!snapshot) return null;
  const { baseUrl, getDefaultHeaders } = createNuvikWorkApiConfig();
  const headers = new Headers(getDefaultHeaders());
  const environment = ['X-NuvikWork-App-Mode', 'X-NuvikWork-Project-Env'];
  return JSON.stringify([
    snapshot,
    scope,
    baseUrl,
    ...environment.map((name) => headers.get(name)),
  ]);
}

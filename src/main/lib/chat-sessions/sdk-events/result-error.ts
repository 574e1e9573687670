import { decodeZezeziziResultFailure } from '#main/lib/agent-engines/failures/sdk-failures.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import {
  CONTENT_INSPECTION_ERROR_CODE,
  DESKTOP_COMPATIBLE_HTTP_ERROR_CODES,
  IMAGE_CONTENT_INSPECTION_ERROR_CODE,
  IMAGE_INPUT_TOO_LARGE_ERROR_CODE,
  MODEL_PROVIDER_FAILED_ERROR_CODE,
  UNCLASSIFIED_API_ERROR_CODE,
} from '#shared/messages/agent-error-codes.ts';
import { type EngineFailureKind, isEngineFailure } from '#shared/messages/engine-failure.ts';
import type { SessionEventOf } from '#shared/messages/session-events.ts';
import type { SdkResultMessage } from '#shared/model-api/sdk-messages.ts';
import {
  type ApiErrorOptions,
  projectEngineFailureToApiError,
  projectStableClientErrorCodeToApiError,
  projectZezeziziLegacyErrorCodeToApiError,
} from './api-error-projection.ts';
import { isOwnModelFailure } from './own-model-policy.ts';

/** Servers use these kinds for many different failures, so the message text has to decide. */
const vagueKinds: readonly EngineFailureKind[] = [
  'invalid-request',
  'dependency-unavailable',
  'unknown',
];

export function projectFailedResult(
  result: SdkResultMessage,
  options: ApiErrorOptions,
): SessionEventOf<'api-error'> {
  if (isEngineFailure(result.engine_failure)) {
    return projectEngineFailureToApiError(result.engine_failure, options);
  }
  const failure = decodeZezeziziResultFailure(result);
  // The codes and wordings below are the gateway's. They mean something else on another server.
  if (isOwnModelFailure(failure)) return projectEngineFailureToApiError(failure, options);
  const { safeMessage, source, kind, stableCode } = failure;
  if (typeof source?.code === 'number') {
    return projectZezeziziLegacyErrorCodeToApiError(source.code, safeMessage, {
      ...options,
      failure,
    });
  }
  const isVague = !stableCode && vagueKinds.includes(kind);
  const code = isVague ? getFallbackResultErrorCode(result, textsOf(result)) : undefined;
  return code === undefined
    ? projectEngineFailureToApiError(failure, options)
    : projectStableClientErrorCodeToApiError(code, safeMessage, options);
}

function textsOf({ errors = [], result = '' }: SdkResultMessage): string[] {
  return [...errors, result].filter((text) => text.trim() !== '');
}

const mentionsImage = /image|图片/;
const mentionsSize =
  /too large|too big|exceed(?:s|ed|ing)?|maximum|limit|size|dimension|resolution|pixels?|像素|尺寸|大小/;
const inspectedImage =
  /input image data may contain inappropriate content|image data may contain inappropriate content|image_inspection_failed/;
const inspectedText =
  /data_inspection_failed|input (?:text )?data may contain inappropriate content|session blocked|sorry, i'm unable to answer this question for now\. let's change the topic!/;
const failedProvider = [
  'failed dependency',
  'provider_error',
  'all models failed',
  'failed_dependency',
];
const rawApiError = /^\s*(?:api error\b|\d{3}\s*\{)/i;

/** Infers the agent error code from the text of a failed result. Returns undefined if nothing matches. */
export function getFallbackResultErrorCode(
  { is_error }: Pick<SdkResultMessage, 'is_error'>,
  texts: readonly string[],
): number | undefined {
  if (!is_error) return undefined;
  const words = texts.map((text) => plainWords(text).toLowerCase());
  const some = (test: (text: string) => boolean): boolean => words.some(test);
  if (some((text) => mentionsImage.test(text) && mentionsSize.test(text))) {
    return IMAGE_INPUT_TOO_LARGE_ERROR_CODE;
  }
  if (some((text) => inspectedImage.test(text))) return IMAGE_CONTENT_INSPECTION_ERROR_CODE;
  if (some((text) => inspectedText.test(text))) return CONTENT_INSPECTION_ERROR_CODE;
  if (some((text) => failedProvider.every((word) => text.includes(word)))) {
    return MODEL_PROVIDER_FAILED_ERROR_CODE;
  }
  return (
    findCompatibleHttpErrorCode(texts) ??
    (texts.some((text) => rawApiError.test(text)) ? UNCLASSIFIED_API_ERROR_CODE : undefined)
  );
}

/** Returns the text together with the unescaped form of its JSON. */
function plainWords(text: string): string {
  const json = embeddedJson(text);
  return json === undefined ? text : `${text}\n${JSON.stringify(json)}`;
}

function embeddedJson(text: string): unknown {
  const start = text.indexOf('{');
  return start < 0 ? undefined : parseJson(text.slice(start, text.lastIndexOf('}') + 1));
}

const statusFields = ['status', 'status_code', 'statusCode', 'http_status', 'httpStatus', 'code'];

function findCompatibleHttpErrorCode(value: unknown): number | undefined {
  // Gateways quote the upstream response as JSON text inside their own error.
  if (typeof value === 'string') return findCompatibleHttpErrorCode(embeddedJson(value));
  if (!isRecord(value) && !Array.isArray(value)) return undefined;
  const own = isRecord(value) ? statusFields.map((field) => value[field]) : [];
  for (const status of own) {
    const code = typeof status === 'string' && /^\s*\d{3}\s*$/.test(status) ? +status : status;
    if (typeof code === 'number' && DESKTOP_COMPATIBLE_HTTP_ERROR_CODES.has(code)) return code;
  }
  for (const member of Object.values(value)) {
    const code = findCompatibleHttpErrorCode(member);
    if (code !== undefined) return code;
  }
  return undefined;
}

import { isRecord, parseJson } from '#shared/json.ts';
import {
  CONTENT_INSPECTION_ERROR_CODE,
  DEFAULT_AGENT_ERROR_CODE,
  IMAGE_CONTENT_INSPECTION_ERROR_CODE,
  IMAGE_INPUT_TOO_LARGE_ERROR_CODE,
  MODEL_PROVIDER_FAILED_ERROR_CODE,
  UNCLASSIFIED_API_ERROR_CODE,
} from '#shared/messages/agent-error-codes.ts';
import { isEngineFailure } from '#shared/messages/engine-failure.ts';
import type { SessionEventOf } from '#shared/messages/session-events.ts';
import type { SdkResultMessage } from '#shared/model-api/sdk-messages.ts';
import {
  projectEngineFailureToApiError,
  projectErrorCodeToApiError,
  type ApiErrorOptions,
} from './api-error-projection.ts';

const maxMessageLength = 2048;

/** The turn was stopped on purpose, so its result is no failure that anybody has to read about. */
export function isInterruptedResult(result: SdkResultMessage): boolean {
  return [result.terminal_reason, result.stop_reason].some(
    (reason) => !!reason && /^(?:cancell?ed|interrupted|aborted)$/.test(reason),
  );
}

/** The user asked for a shorter history, and there was nothing to make shorter. */
export function isEmptyCompaction({ error_code, errors, result }: SdkResultMessage): boolean {
  const text = errors?.find((error) => error.trim()) ?? result;
  return error_code === 500 && text === 'Compaction returned no result (status=7).';
}

export function projectFailedResult(
  result: SdkResultMessage,
  options: ApiErrorOptions,
): SessionEventOf<'api-error'> {
  if (isEngineFailure(result.engine_failure)) {
    return projectEngineFailureToApiError(result.engine_failure, options);
  }
  const texts = [...(result.errors ?? []), result.result ?? ''].filter((text) => text.trim());
  const code = result.error_code ?? getFallbackResultErrorCode(texts) ?? DEFAULT_AGENT_ERROR_CODE;
  return projectErrorCodeToApiError(code, (texts[0] ?? '').slice(0, maxMessageLength), options);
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

/** HTTP codes that have texts of their own. */
const knownHttpCodes = new Set([400, 402, 403, 404, 406, 415, 422, 424, 429]);

/** For services that say what went wrong only in words. */
export function getFallbackResultErrorCode(texts: readonly string[]): number | undefined {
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
  for (const text of texts) {
    const httpCode = findCompatibleHttpErrorCode(embeddedJson(text));
    if (httpCode !== undefined) return httpCode;
  }
  return texts.some((text) => rawApiError.test(text)) ? UNCLASSIFIED_API_ERROR_CODE : undefined;
}

/** The text, and once more what its JSON says without escapes. */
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
  if (!isRecord(value) && !Array.isArray(value)) return undefined;
  const own = isRecord(value) ? statusFields.map((field) => value[field]) : [];
  for (const status of own) {
    const code = typeof status === 'string' && /^\s*\d{3}\s*$/.test(status) ? +status : status;
    if (typeof code === 'number' && knownHttpCodes.has(code)) return code;
  }
  for (const member of Object.values(value)) {
    const code = findCompatibleHttpErrorCode(member);
    if (code !== undefined) return code;
  }
  return undefined;
}

import type { StoredMessage } from '#main/lib/data/messages/stored-message.ts';
import {
  IMAGE_CONTENT_INSPECTION_ERROR_CODE,
  IMAGE_INPUT_TOO_LARGE_ERROR_CODE,
} from '#shared/messages/agent-error-codes.ts';

/** These errors recur for as long as the image is in the engine's transcript. */
const historicalImageInputErrorCodes: ReadonlySet<number> = new Set([
  IMAGE_INPUT_TOO_LARGE_ERROR_CODE,
  IMAGE_CONTENT_INSPECTION_ERROR_CODE,
]);

/** Returns the code of the image error in the latest answer that has content. Older answers do not count. */
export function findLatestHistoricalImageInputErrorCode(
  messages: readonly Pick<StoredMessage, 'role' | 'parts'>[],
): number | undefined {
  const answer = messages.findLast(({ role, parts }) => role === 'assistant' && parts.length > 0);
  return answer?.parts
    .flatMap((part) => (part.type === 'api-error' ? [part.errorCode] : []))
    .findLast((code) => historicalImageInputErrorCodes.has(code));
}

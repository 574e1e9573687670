import { decodeZezeziziRuntimeFailure } from '#main/lib/agent-engines/failures/sdk-failures.ts';
import { isRecord } from '#shared/json.ts';
import {
  IMAGE_INPUT_TOO_LARGE_ERROR_CODE,
  IMAGE_MESSAGE_TOO_LARGE_ERROR_CODE,
} from '#shared/messages/agent-error-codes.ts';
import type { SessionEventOf } from '#shared/messages/session-events.ts';
import { projectStableClientErrorCodeToApiError } from './api-error-projection.ts';

const frameLimit = /^SDK (?:Worker|process) input exceeded the \d+-byte frame limit$/;

/** Returns the error event for images that are too large to send, or undefined for any other error. */
export function resolveZezeziziImageInputFailure(
  error: unknown,
  /** Refers to the message being sent. A turn that the agent started by itself has no images. */
  turn: { hasCurrentImages: boolean },
): SessionEventOf<'api-error'> | undefined {
  const { stableCode } = decodeZezeziziRuntimeFailure(error);
  if (stableCode?.value === IMAGE_INPUT_TOO_LARGE_ERROR_CODE) {
    const message = 'CLI_IMAGE_INPUT_TOO_LARGE';
    return projectStableClientErrorCodeToApiError(IMAGE_INPUT_TOO_LARGE_ERROR_CODE, message);
  }
  if (!turn.hasCurrentImages || !isRecord(error) || !isInputTooLarge(error)) return undefined;
  const message = 'SDK_IMAGE_INPUT_FRAME_LIMIT';
  return projectStableClientErrorCodeToApiError(IMAGE_MESSAGE_TOO_LARGE_ERROR_CODE, message);
}

function isInputTooLarge({ code, direction, name, message }: Record<string, unknown>): boolean {
  if (code === 'SDK_OUTPUT_TOO_LARGE' || direction === 'output') return false;
  if (code === 'SDK_INPUT_TOO_LARGE') return true;
  const isFrame = name === 'FrameTooLargeError' || code === 'DAEMON_FRAME_TOO_LARGE';
  return isFrame && typeof message === 'string' && frameLimit.test(message.trim());
}

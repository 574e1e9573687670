import { decodeZezeziziRuntimeFailure } from '#main/lib/agent-engines/failures/sdk-failures.ts';
import { isRecord } from '#shared/json.ts';
import {
  IMAGE_INPUT_TOO_LARGE_ERROR_CODE,
  IMAGE_MESSAGE_TOO_LARGE_ERROR_CODE,
} from '#shared/messages/agent-error-codes.ts';
import type { SessionEventOf } from '#shared/messages/session-events.ts';
import { projectStableClientErrorCodeToApiError } from './api-error-projection.ts';

const frameLimit = /^SDK (?:Worker|process) input exceeded the \d+-byte frame limit$/;

/** The images of the message are to blame, and the user can send smaller ones; undefined for other errors. */
export function resolveZezeziziImageInputFailure(
  error: unknown,
  /** Those of the message that is being sent; a turn that nobody asked for has none. */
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

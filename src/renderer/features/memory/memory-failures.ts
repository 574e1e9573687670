import type { FailureTexts } from '#renderer/platform/design/failure-text.ts';

export const memoryFailures: FailureTexts = {
  CLOUD_MEMORY_UNAVAILABLE: 'memory.failure.cloud',
  IDENTITY_UNVERIFIED: 'failure.signInRecovering',
  INVALID_INPUT: 'memory.failure.invalid',
  MEMORY_ENTRY_NOT_FOUND: 'memory.failure.deleted',
  MEMORY_FILE_LOCKED: 'memory.failure.busy',
  MEMORY_FILE_TOO_LARGE: 'memory.failure.full',
  MEMORY_REJECTED: 'memory.failure.rejected',
  SKILL_SUGGESTION_NOT_FOUND: 'memory.suggestion.gone',
};

import { failureKindSchema } from '#shared/messages/api-error.ts';
import type { SdkResultMessage } from '#shared/model-api/sdk-messages.ts';
import type { TurnFailure } from './api-error.ts';

/** The user asked for a shorter history, and there was nothing to make shorter. */
export function isEmptyCompaction({ errors }: SdkResultMessage): boolean {
  return errors?.[0] === 'Compaction returned no result (status=7).';
}

export function readFailedResult({ terminal_reason, errors }: SdkResultMessage): TurnFailure {
  const kind = failureKindSchema.catch('unknown').parse(terminal_reason);
  const message = errors?.join('\n') ?? '';
  return { kind, message, code: kind === 'invalid-request' ? readRefusal(message) : undefined };
}

const imageCode = 10413;
const contentCode = 406;
const mentionsImage = /image|图片/i;
const mentionsSize =
  /too large|too big|exceed|maximum|limit|size|dimension|resolution|pixel|像素|尺寸|大小/i;
const mentionsInspection = /inspection_failed|may contain inappropriate content/i;

/** Servers call many things an invalid request and say only in words what they mean. */
function readRefusal(reason: string): number | undefined {
  if (mentionsInspection.test(reason)) return contentCode;
  return mentionsImage.test(reason) && mentionsSize.test(reason) ? imageCode : undefined;
}

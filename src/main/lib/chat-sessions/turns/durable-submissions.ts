import { getChatIdentityScope } from '#main/auth/identity/scope.ts';
import { assertSubChatIdentityAccess } from '#main/lib/data/ownership.ts';
import {
  turnInputRepository,
  type TurnInputSubmission,
} from '#main/lib/data/turn-inputs/turn-input-repository.ts';
import type { TurnInputParams } from '#main/lib/data/turn-inputs/turn-input.ts';
import { canonicalJsonDigest } from '#main/lib/system/digest.ts';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import type { SubmittedMessage } from '#shared/chat-session/submit-message.ts';

type Target = Pick<TurnInputParams, 'chatId' | 'subChatId' | 'userMessageId'>;

/** A submission that has been admitted but not stored yet. */
interface Claim {
  requestDigest: string;
  acceptance: Promise<SubmittedMessage>;
}

const claims = new Map<string, Claim>();

/** Runs `submit` once per message. A repeated submission gets the acceptance of the first, even while that runs. */
export async function submitDurably(
  params: TurnInputParams,
  submit: (requestDigest: string) => Promise<unknown>,
): Promise<SubmittedMessage> {
  const requestDigest = durableMessageRequestDigest(params);
  const stored = findDurableMessageSubmission(params, requestDigest);
  const key = JSON.stringify([params.subChatId, params.userMessageId]);
  const claim = claims.get(key);
  if (claim && claim.requestDigest !== requestDigest) throw requestChanged();
  const earlier = claim?.acceptance ?? stored;
  if (earlier) return earlier;

  const acceptance = submit(requestDigest)
    .then(() => completeDurableMessageSubmission(params, requestDigest))
    .finally(() => claims.delete(key));
  claims.set(key, { requestDigest, acceptance });
  return acceptance;
}

/**
 * Returns a digest that identifies a message, regardless of the page or mode that resends it, and of the reminders that go
 * with it. A page that was reloaded no longer has the context of its embedded apps.
 */
export function durableMessageRequestDigest(params: TurnInputParams): string {
  const { chatId, subChatId, userMessageId, prompt, userMessageParts } = params;
  const { userMessageMetadata, restoredFirstTurn } = params;
  return canonicalJsonDigest({
    chatId,
    subChatId,
    userMessageId,
    prompt,
    userMessageParts,
    userMessageMetadata,
    ...(restoredFirstTurn && { restoredFirstTurn }),
  });
}

/** Returns the acceptance of a stored message. Throws `IDEMPOTENCY_CONFLICT` if its id belongs to another request. */
function findDurableMessageSubmission(
  target: Target,
  digest: string,
): SubmittedMessage | undefined {
  const storedDigest = durableMessageStoredDigest(target);
  if (storedDigest === undefined) return undefined;
  if (storedDigest !== digest) throw requestChanged();
  const { id, state } = turnInputRepository.getSubmission(target.userMessageId)!;
  return { queued: state === 'queued', queueItemId: id };
}

/** Returns the digest that was stored with the message, or undefined if the message is not stored. */
function durableMessageStoredDigest(target: Target): string | undefined {
  if (!target.userMessageId) {
    throw new AgentCapabilityError(
      'INVALID_REQUEST',
      'Durable acceptance requires a stable user message ID',
    );
  }
  assertSubChatIdentityAccess(target.subChatId, getChatIdentityScope(), target.chatId);
  const input = turnInputRepository.getSubmission(target.userMessageId);
  if (!input) return undefined;
  if (!isInputOf(input, target)) throw requestChanged();
  if (input.requestDigest !== undefined) return input.requestDigest;
  throw new AgentCapabilityError(
    'IDEMPOTENCY_CONFLICT',
    'Durable message request digest is unavailable',
  );
}

export function isInputOf(input: TurnInputSubmission, target: Target): boolean {
  return (
    input.chatId === target.chatId &&
    input.subChatId === target.subChatId &&
    input.messageId === target.userMessageId
  );
}

function completeDurableMessageSubmission(target: Target, digest: string): SubmittedMessage {
  const acceptance = findDurableMessageSubmission(target, digest);
  if (acceptance) return acceptance;
  throw new AgentCapabilityError(
    'RESPONSE_UNAVAILABLE',
    'Durable message acceptance was not found',
  );
}

function requestChanged(): Error {
  return new AgentCapabilityError(
    'IDEMPOTENCY_CONFLICT',
    'The user message ID belongs to another request',
  );
}

import { isRecord } from '#shared/json.ts';
import { KibuyReviewIdentityError } from './errors.ts';
import { isWellFormed } from './query.ts';

/** The person who reviews the connector with a gateway token of their own. */
export interface ReviewIdentity {
  userId: string;
  name: string;
}

const maxNameBytes = 256;

/** Reads the answer of the identity endpoint. */
export function readIdentity(response: unknown): ReviewIdentity {
  const isAccepted = isRecord(response) && (response.code === 'ok' || response.code === 'SUCCESS');
  const data = isAccepted && isRecord(response.data) ? response.data : {};
  const { user_id: userId, nickname: name } = data;
  const isValid =
    typeof userId === 'string' &&
    /^[!-~]{1,128}$/.test(userId) &&
    typeof name === 'string' &&
    name.trim() !== '' &&
    !/\p{Cc}/u.test(name) &&
    isWellFormed(name) &&
    Buffer.byteLength(name) <= maxNameBytes;
  if (!isValid) throw new KibuyReviewIdentityError();
  return { userId, name };
}

import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { CodedError } from '#shared/errors.ts';
import { PRODUCT_DISPLAY_NAMES } from '#shared/profile/product.ts';

/** A token that expires sooner is refreshed first, because connecting takes a moment. */
export const SESSION_REFRESH_BUFFER_MS = 5 * 60_000;

export class DovriAuthError extends CodedError {
  constructor() {
    const name = PRODUCT_DISPLAY_NAMES.default;
    const message = `You are not signed in. Sign in to ${name} before enabling the Teams channel.`;
    super('TEAMS_SIGN_IN_REQUIRED', { message });
  }
}

type Tokens = Pick<
  ReturnType<typeof getAuthManagerV2>,
  'getAccessTokenInfo' | 'ensureFreshAccessToken'
>;

/** Returns the signed-in account's token for the gateway. Throws `DovriAuthError` if there is none. */
export async function getDovriAuthToken(
  forceRefresh = false,
  tokens: Tokens = getAuthManagerV2(),
): Promise<string> {
  const current = tokens.getAccessTokenInfo();
  const isFresh = current && current.expireTimeMs - Date.now() > SESSION_REFRESH_BUFFER_MS;
  if (!forceRefresh && isFresh) return current.token;
  const token = await tokens.ensureFreshAccessToken({ forceRefresh: true }).catch(() => null);
  if (!token) throw new DovriAuthError();
  return token;
}

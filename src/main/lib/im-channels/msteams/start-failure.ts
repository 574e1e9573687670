import { t } from '#main/lib/desktop/language.ts';
import { errorCode, errorMessage } from '#shared/errors.ts';

const texts = new Map([
  ['TEAMS_GATEWAY_ADDRESS_REFUSED', 'channels.teams.error.gatewayAddress'],
  ['TEAMS_GATEWAY_UNAVAILABLE', 'channels.teams.error.noGateway'],
  ['TEAMS_PASSWORD_MISSING', 'channels.teams.error.password'],
  ['TEAMS_SIGN_IN_REQUIRED', 'channels.teams.error.signIn'],
] as const);

/** Says what the user has to know or do, if the channel could not start. */
export function explainStartFailure(error: unknown): { message: string; needsUser: boolean } {
  const code = errorCode(error) as Parameters<typeof texts.get>[0];
  const text = texts.get(code);
  if (!text) {
    const reason = errorMessage(error);
    return { message: t('channels.teams.error.offline', { reason }), needsUser: false };
  }
  // The account can still be about to renew its token.
  return { message: t(text), needsUser: code !== 'TEAMS_SIGN_IN_REQUIRED' };
}

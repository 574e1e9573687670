import { AppProfile } from '#shared/profile/app-profile.ts';
import { IS_PREMIUM_IAM_PRE } from '#shared/profile/premium-iam-base-url.ts';
import { CodedError } from '#shared/errors.ts';
import { loadDovriDotEnv } from './device-environment.ts';

// No secret ships in the package. These come from the device's `.env` file and are never logged or shown.

const tenantCheckVariables = {
  pre: 'NUVIKWORK_PREMIUM_PRE_TENANT_CHECK_TOKEN',
  prod: 'NUVIKWORK_PREMIUM_TENANT_CHECK_TOKEN',
};
const testTicketVariable = 'NUVIKWORK_FLICKO_TEST_TICKET_COOKIE';

/** Returns the token for the premium back end's tenant lookup. Without one, the lookup is off. */
export function getPremiumTenantCheckToken(
  variables = loadDovriDotEnv(),
  isPreRelease = IS_PREMIUM_IAM_PRE,
): string | undefined {
  return variables[tenantCheckVariables[isPreRelease ? 'pre' : 'prod']]?.trim() || undefined;
}

/** Returns the cookie for the partner canvas's test environment. Throws, naming the variable, if there is none. */
export function getFlickoTestTicketCookie(
  variables = loadDovriDotEnv(),
  profile = AppProfile,
): string {
  const cookie =
    profile.policy.flicko.configuration('test').testTicketCookie || variables[testTicketVariable];
  if (cookie && cookie.length <= 1024 && /^[^=\s]+=[^\r\n]*$/.test(cookie)) return cookie;
  throw new CodedError('FLICKO_TEST_TICKET_MISSING', {
    message: `Set ${testTicketVariable} to a name=value pair in the device's .env file`,
  });
}

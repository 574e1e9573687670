import { AuthError } from '#main/auth/auth-error.ts';
import type { AuthEndpointContext } from '#main/auth/credential/endpoint-context.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import type { BrowserLoginDeployment } from '#shared/profile/deployments.ts';
import { createExtensionPoint } from '#shared/profile/extension-point.ts';

/** Where one protocol of the account service keeps its records. */
export interface AccountApiStrategy {
  userInfoPath: string;
  accessStatusPath: string;
}

const defaultPaths = { userInfoPath: '/user/info', accessStatusPath: '/biz/user/v1/access-status' };

type CreateStrategy = (deployment?: BrowserLoginDeployment) => AccountApiStrategy;

const accountApiRegistry = createExtensionPoint<CreateStrategy>(
  {
    key: 'auth.accountApi',
    // Each deployment names its own strategy, so the id is always passed in.
    configPath: 'static.auth.browserLoginDeployments',
    strategies: {
      legacy: () => defaultPaths,
      'native-oauth': () => defaultPaths,
      'native-user-info': (deployment) => ({
        userInfoPath: deployment?.accountContextPath ?? defaultPaths.userInfoPath,
        accessStatusPath: deployment?.accessStatusPath ?? defaultPaths.accessStatusPath,
      }),
    },
    defaultId: 'legacy',
  },
  AppProfile,
);

/** Returns the account API for the credential's protocol. Throws if the deployment names an unknown one. */
export function resolveAccountApiStrategy(
  { protocol }: Pick<AuthEndpointContext, 'protocol'>,
  deployment: BrowserLoginDeployment | undefined,
): AccountApiStrategy {
  const configured = deployment?.strategy === 'native-oauth' ? deployment.accountApiStrategy : null;
  const name = protocol === 'native-oauth' ? (configured ?? protocol) : 'legacy';
  if (accountApiRegistry.validateConfigValue(name).ok) {
    return accountApiRegistry.resolveValue(name)(deployment);
  }
  throw new AuthError('SERVER_ERROR', 'Account API protocol is not registered');
}

import { AuthError } from '#main/auth/auth-error.ts';
import type { AuthEndpointContext } from '#main/auth/credential/endpoint-context.ts';
import type { BrowserLoginDeployment } from '#shared/profile/deployments.ts';

/** Where one protocol of the account service keeps its records. */
export interface AccountApiStrategy {
  userInfoPath: string;
  accessStatusPath: string;
}

const defaultPaths = { userInfoPath: '/user/info', accessStatusPath: '/biz/user/v1/access-status' };

const accountApiRegistry = new Map<
  string,
  (deployment?: BrowserLoginDeployment) => AccountApiStrategy
>([
  ['legacy', () => defaultPaths],
  ['native-oauth', () => defaultPaths],
  [
    'native-user-info',
    (deployment) => ({
      userInfoPath: deployment?.accountContextPath ?? defaultPaths.userInfoPath,
      accessStatusPath: deployment?.accessStatusPath ?? defaultPaths.accessStatusPath,
    }),
  ],
]);

/** Returns the account API for the credential's protocol. Throws if the deployment names an unknown one. */
export function resolveAccountApiStrategy(
  { protocol }: Pick<AuthEndpointContext, 'protocol'>,
  deployment: BrowserLoginDeployment | undefined,
): AccountApiStrategy {
  const configured = deployment?.strategy === 'native-oauth' ? deployment.accountApiStrategy : null;
  const name = protocol === 'native-oauth' ? (configured ?? protocol) : 'legacy';
  const create = accountApiRegistry.get(name);
  if (create) return create(deployment);
  throw new AuthError('SERVER_ERROR', 'Account API protocol is not registered');
}

import path from 'node:path';
import { getAccountServices } from '#main/auth/account-services.ts';
import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { buildProfileCaEnvironment } from '#main/lib/config/device-environment/certificates.ts';
import { loadDovriDotEnv } from '#main/lib/config/device-environment/device-environment.ts';
import { ROZEDEV_SERVER_ENDPOINT_ENV_KEY } from '#main/lib/config/device-environment/model-gateway.ts';
import { getServiceEndpoints } from '#main/lib/config/endpoints/service-endpoints.ts';
import { getDeviceDataDir, getDevizovevDir } from '#main/lib/data/paths/path-manager.ts';
import {
  buildShellEnvironment,
  stripSensitiveKeys,
} from '#main/lib/host-tools/shell/shell-environment.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { withProxyEnvironment } from '#main/lib/network/proxy/proxy-environment.ts';
import { getTlsBaselineProcessEnvironment } from '#main/lib/network/tls-environment.ts';
import { errorMessage } from '#shared/errors.ts';
import { isForOthers, type TurnPolicy } from '#shared/chat-session/turn-policy.ts';
import type { AppEdition } from '#shared/profile/app-edition.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { buildNuvikWorkGatewayEnv } from '../gateway-environment.ts';
import { EnvironmentComposer } from './environment-composer.ts';
import { getLoginShell } from './login-shell.ts';
import { OrganizationVariables } from './organization-variables.ts';
import { definedVariables, type Environment } from './variables.ts';

const log = createCategoryLogger('AgentEnvironment');
const noGateway = { NUVIKWORK_BASE_URL: '', NUVIKWORK_TOKEN: '' };
let organizationVariables: OrganizationVariables | undefined;

/** Returns the environment of the product's own programs. It holds the account's access token. */
export async function buildDovriAgentSdkRuntimeEnv({
  includeShellEnv = true,
} = {}): Promise<Environment> {
  const composer = createComposer();
  const base = includeShellEnv
    ? await composer.buildSdkBaseEnvAsync()
    : composer.buildSdkBaseEnvFromProcess();
  const additionalEnv = await getGatewayEnvironment();
  const { isPremium, deployment } = resolveEnterprisePremiumEdition();
  const edition = { DOVRI_PREMIUM: String(isPremium), DOVRI_DEPLOYMENT: deployment ?? '' };
  return composer.composeDovriAgentSdkRuntimeEnv(base, { additionalEnv }, edition).env;
}

/** Returns the environment of an engine from another maker. It holds no token and no API key. */
export async function buildEngineProcessEnv(): Promise<Environment> {
  const composer = createComposer();
  const { env } = composer.composeDovriAgentSdkRuntimeEnv(await composer.buildSdkBaseEnvAsync());
  return definedVariables(withProxyEnvironment(stripSensitiveKeys(buildShellEnvironment(env))));
}

/** Returns what the agent's commands add to this process's environment, such as the login shell's `PATH`. */
export async function getCommandEnvironment(
  policy: TurnPolicy,
): ReturnType<typeof getGatewayEnvironment> {
  const composer = createComposer();
  const [base, gateway] = await Promise.all([
    composer.buildSdkBaseEnvAsync(),
    // A command can print its variables in any form, and others would get the owner's account with them.
    isForOthers(policy) ? noGateway : getGatewayEnvironment(),
  ]);
  const { PATH, NODE_EXTRA_CA_CERTS } = composer.composeDovriAgentSdkRuntimeEnv(base).env;
  const { caCertPem } = AppProfile.agent.modelGateway() ?? {};
  const certificates = await buildProfileCaEnvironment(caCertPem, NODE_EXTRA_CA_CERTS, log);
  return { ...gateway, ...certificates, ...(PATH && { PATH }) };
}

/** Returns the variables with which the agent's commands reach the product's and the organisation's services. */
async function getGatewayEnvironment(): ReturnType<typeof buildNuvikWorkGatewayEnv> {
  const gateway = await buildNuvikWorkGatewayEnv({
    resolveBaseUrl: () => getServiceEndpoints().resolveBaseUrl(),
    tokens: getAuthManagerV2(),
    log,
  });
  organizationVariables ??= new OrganizationVariables({
    getOrgId: () => getAuthManagerV2().getCommittedAuthContextSnapshot()?.orgId,
    getUser: () => getAuthManagerV2().getUser(),
    getState: () => getAccountServices().environment.state,
    refresh: (reason) => getAccountServices().environment.refreshEnvironmentVariables(reason),
    now: Date.now,
    log,
  });
  return { ...organizationVariables.readOrganizationEnvironmentVariables(true).env, ...gateway };
}

function resolveEnterprisePremiumEdition(): {
  isPremium: boolean;
  deployment: AppEdition['deployment'] | null;
} {
  try {
    const { tier, deployment = null } =
      getAuthManagerV2().getCommittedAuthContextSnapshot()?.edition ?? {};
    return { isPremium: tier === 'enterprisePremium', deployment };
  } catch (error) {
    log.warn('Failed to resolve app edition for SDK env', { error: errorMessage(error) });
    return { isPremium: false, deployment: null };
  }
}

function createComposer(): EnvironmentComposer {
  return new EnvironmentComposer({
    platform: process.platform,
    shell: getLoginShell(),
    getProcessEnvironment: getTlsBaselineProcessEnvironment,
    loadDotEnv: loadDovriDotEnv,
    getPostLoginProcessEnvironment: () => ({
      [ROZEDEV_SERVER_ENDPOINT_ENV_KEY]: getServiceEndpoints().getModelCatalogEndpoint().origin,
    }),
    buildDevizOvevIntegrationEnv: () => ({ DOVRI_APP_MODE: AppProfile.appModeId }),
    getProductDirectory: getDevizovevDir,
    getDeviceDirectoryName: () => path.basename(getDeviceDataDir()),
    log,
  });
}

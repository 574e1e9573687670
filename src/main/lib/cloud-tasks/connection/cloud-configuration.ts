import { getServiceEndpoints } from '#main/lib/config/endpoints/service-endpoints.ts';
import type { AppProfileFacade } from '#shared/profile/app-profile.ts';
import type { DeploymentEnvironment } from '#shared/profile/deployments.ts';
import {
  type CloudSourceName,
  NONPRODUCTION_ENVIRONMENTS,
} from '#shared/profile/manifest/nonproduction-environments.ts';

type Profile = NonNullable<ReturnType<AppProfileFacade['cloudTasks']['configuration']>>;

/** The cloud task services of the active deployment. */
export type CloudTaskConfiguration = Partial<
  Record<CloudSourceName | 'admissionCheckUrl' | 'initializationUrl', string>
> & {
  /** What the services offer. */
  policy: NonNullable<Profile['policy']>;
};

/** Returns undefined if the profile has no cloud tasks, or if it keeps the tasks of the active mode in the application. */
export function getCloudConfiguration(): CloudTaskConfiguration | undefined {
  const endpoints = getServiceEndpoints();
  const { cloudTasks, policy } = endpoints.profile;
  if (!policy.flagWhenReady('sessions.nonLocalSessionsEnabled')) return undefined;
  return resolveCloudConfiguration(
    cloudTasks.configuration(),
    endpoints.getDeploymentEnvironment(),
  );
}

/** Selects the addresses of one environment, which the profile holds under keys of their own. */
export function resolveCloudConfiguration(
  { sources = {}, policy = {} }: Partial<Profile> = {},
  environment: DeploymentEnvironment,
): CloudTaskConfiguration | undefined {
  if (!policy.enabled) return undefined;
  if (environment === 'production') return { ...sources, policy };
  const { cloudSourceKeys, cloudAdmissionKey, cloudInitializationKey } =
    NONPRODUCTION_ENVIRONMENTS[environment];
  const keys = {
    ...cloudSourceKeys,
    admissionCheckUrl: cloudAdmissionKey,
    initializationUrl: cloudInitializationKey,
  };
  const own = Object.entries(keys).map(([name, key]) => [name, sources[key]]);
  return { ...Object.fromEntries(own), policy };
}

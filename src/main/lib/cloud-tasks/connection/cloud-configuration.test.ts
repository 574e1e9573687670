import { expect, onTestFinished, test } from 'vitest';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { profileDefinition } from '#shared/profile/profile-definition.ts';
import { getCloudConfiguration, resolveCloudConfiguration } from './cloud-configuration.ts';

test('each environment has its own services, and no test reaches those of production', () => {
  const profile = {
    sources: {
      apiBaseUrl: 'https://production.example',
      stagingApiBaseUrl: 'https://staging.example',
      initializationUrl: 'https://production.example/app',
      admissionCheckUrl: 'https://production.example/check',
      wsUrl: 'wss://production.example',
    },
    policy: { enabled: true },
  };
  expect(resolveCloudConfiguration(profile, 'production')).toMatchObject(profile.sources);
  expect(resolveCloudConfiguration(profile, 'staging')).toEqual({
    apiBaseUrl: 'https://staging.example',
    policy: profile.policy,
  });
  expect(resolveCloudConfiguration({ ...profile, policy: {} }, 'production')).toBeUndefined();
  expect(resolveCloudConfiguration(undefined, 'production')).toBeUndefined();
});

test('there is none in a mode or for an organisation whose tasks stay in the application', () => {
  AppProfile.bootstrap(profileDefinition);
  onTestFinished(() => {
    AppProfile.resetRuntimeOverride();
    AppProfile.selectRuntimeMode('standard');
  });
  expect(getCloudConfiguration()?.apiBaseUrl).toBeTruthy();
  AppProfile.selectRuntimeMode('ecommerce');
  expect(getCloudConfiguration()).toBeUndefined();
  AppProfile.selectRuntimeMode('standard');
  AppProfile.applyRemoteOverride({ sessions: { policy: { nonLocalSessionsEnabled: false } } });
  expect(getCloudConfiguration()).toBeUndefined();
});

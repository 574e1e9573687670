import { expect, test } from 'vitest';
import { resolveCloudConfiguration } from './cloud-configuration.ts';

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

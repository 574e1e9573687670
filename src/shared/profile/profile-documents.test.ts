import { expect, test } from 'vitest';
import { AppProfileFacade } from './app-profile.ts';
import { validateDeploymentServices } from './deployments.ts';
import { flagPolicyKeys, listPolicyKeys } from './policies.ts';
import { profileDefinition } from './profile-definition.ts';
import { runtimeSchema } from './runtime-schema.ts';
import { browserSessionBindingsSchema } from './static-records.ts';

test('the packaged profile fits its own schemas in every mode', () => {
  const profile = new AppProfileFacade();
  profile.bootstrap(profileDefinition);

  expect(profile.runtimeModes.map(({ id, isDefault }) => [id, isDefault])).toEqual([
    ['standard', true],
    ['ecommerce', false],
  ]);
  for (const { runtime } of profile.runtimeModes) {
    expect(runtimeSchema.parse(runtime)).toEqual(runtime);
  }

  const { auth, endpoints } = profileDefinition.static;
  browserSessionBindingsSchema.parse(auth.browserSessionBindings);
  for (const environment of ['production', 'test', 'staging'] as const) {
    const services = endpoints.deploymentServices?.[environment];
    const login = auth.browserLoginDeployments[environment];
    expect(validateDeploymentServices(services, login)).toBe(services);
  }
});

test('every policy key leads to a place that the schema knows', () => {
  const place = (key: string, value: unknown): object => {
    const [module, ...rest] = key.split('.');
    return [module!, 'policy', ...rest].reduceRight<unknown>(
      (inner, name) => ({ [name]: inner }),
      value,
    ) as object;
  };
  const documents = [
    ...flagPolicyKeys.map((key) => place(key, true)),
    ...listPolicyKeys.map((key) => place(key, ['one'])),
  ];
  for (const document of documents) expect(runtimeSchema.parse(document)).toEqual(document);
});

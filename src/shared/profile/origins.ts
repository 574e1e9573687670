/**
 * The origins of the hosted services. They resolve nowhere by themselves: a deployment names its own in
 * the device environment file, and in development an address map leads them to the local back end.
 */
export const serviceOrigins = {
  /** The website: sign-in pages, tokens, account data, and what people read about the product. */
  account: 'https://account.nuvikwork.test',
  /** The product's API. */
  api: 'https://api.nuvikwork.test',
  /** The model gateway. */
  models: 'https://models.nuvikwork.test',
  /** Remote configuration and feature switches. */
  config: 'https://config.nuvikwork.test',
} as const;

/** The deployments that changes pass through before they reach everybody. */
export const nonProductionOrigins = {
  test: {
    web: 'https://work.test.nuvikwork.test',
    gateway: 'https://api.test.nuvikwork.test',
  },
  staging: {
    web: 'https://work.staging.nuvikwork.test',
    gateway: 'https://api.staging.nuvikwork.test',
  },
} as const;

/** Identity and API of the premium edition for organisations. */
export const premiumOrigins = {
  production: 'https://premium.nuvikwork.test',
  preRelease: 'https://premium.staging.nuvikwork.test',
} as const;

/** Organisations may reach the services under a name of their own below this one. */
export const customDomainSuffix = '.work.nuvikwork.test';

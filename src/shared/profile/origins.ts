/**
 * The origins of the hosted services. They resolve nowhere by themselves: a deployment names its own in
 * the device environment file, and in development an address map leads them to the local back end.
 */
export const serviceOrigins = {
  /** Sign-in pages, tokens, account data. */
  account: 'https://account.nuvikwork.test',
  /** The product's API. */
  api: 'https://api.nuvikwork.test',
  /** The model gateway. */
  models: 'https://models.nuvikwork.test',
  /** Remote configuration and feature switches. */
  config: 'https://config.nuvikwork.test',
} as const;

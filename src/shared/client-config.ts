/** The paths of the product API that deliver `{ version, config }`, where `config` is keyed by module. */
export const clientConfigPaths = {
  standard: '/api/client/v1/config',
  premium: '/api/client/biz/v1/config',
  enterpriseSettings: '/api/client/biz/v1/settings',
  industryEditions: '/api/client/v1/industry-editions',
} as const;

/** The gate in which the service announces the current version of the client configuration. */
export const clientConfigVersionKey = 'client-config.version';

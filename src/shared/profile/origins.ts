// The product's addresses are in this file and in the mode definitions under `resources/profiles/`. They end
// in `.test` and resolve nowhere: a real deployment replaces them, and in development an address map leads
// the hosted services to the local back end.

/** The hosted services of the production deployment. */
export const serviceOrigins = {
  /** The web origin: website, sign-in pages and main service. */
  account: 'https://account.nuvikwork.test',
  /** The API gateway. Identities are keyed by its authority, so changing it needs an entry there too. */
  api: 'https://api.nuvikwork.test',
  /** The model gateway. */
  models: 'https://models.nuvikwork.test',
  /** Remote configuration and feature switches. */
  config: 'https://config.nuvikwork.test',
} as const;

/** The hosted services of the test (daily) and staging deployments. */
export const nonProductionOrigins = {
  test: {
    web: 'https://work.test.nuvikwork.test',
    gateway: 'https://api.test.nuvikwork.test',
    models: 'https://models.test.nuvikwork.test',
  },
  staging: {
    web: 'https://work.staging.nuvikwork.test',
    gateway: 'https://api.staging.nuvikwork.test',
    models: 'https://models.staging.nuvikwork.test',
  },
} as const;

export const domains = {
  /** The website's domain and the parent domain of its cookies. */
  main: 'account.nuvikwork.test',
  /** The parent domain of the test deployment's cookies. It must not cover another deployment. */
  testCookies: 'test.nuvikwork.test',
  /** Hosts below it may authorise a sign-in to a non-production deployment. */
  hostingPlatform: 'nuvikwork.test',
} as const;

/** The identity service and API of the premium edition. */
export const premiumOrigins = {
  production: 'https://premium.nuvikwork.test',
  preRelease: 'https://premium.staging.nuvikwork.test',
} as const;

/** The sites and services of the international product. */
export const internationalOrigins = {
  web: 'https://www.nuvikwork-global.test',
  openApi: 'https://api.nuvikwork-global.test',
  testOpenApi: 'https://api.test.nuvikwork-global.test',
  docs: 'https://docs.nuvikwork-global.test',
  share: 'https://share.nuvikwork-global.test',
  testShare: 'https://share.test.nuvikwork-global.test',
  userContent: 'https://content.nuvikwork-global.test',
  staticAssets: 'https://static.nuvikwork-global.test',
} as const;

/** Services that support single features. */
export const featureOrigins = {
  admission: 'https://admission.nuvikwork.test',
  preReleaseAdmission: 'https://admission.staging.nuvikwork.test',
  /** The pages of activities, which act for the user. */
  activities: 'https://activities.nuvikwork.test',
  appUpdates: 'https://apps.nuvikwork.test',
  centralUpgrade: 'https://central-upgrade.nuvikwork.test',
  contentNetwork: 'https://cdn.nuvikwork.test',
  downloads: 'https://download.nuvikwork.test',
  growth: 'https://growth.nuvikwork.test',
  mcp: 'https://mcp.nuvikwork.test',
  metrics: 'https://metrics.nuvikwork.test',
  upgrade: 'https://upgrade.nuvikwork.test',
  preReleaseUpgrade: 'https://upgrade.staging.nuvikwork.test',
} as const;

/** Sites that open in the user's browser. */
export const siteOrigins = {
  docs: 'https://docs.nuvikwork.test',
  help: 'https://help.nuvikwork.test',
  learning: 'https://learn.nuvikwork.test',
  legal: 'https://legal.nuvikwork.test',
  modelConsole: 'https://console.nuvikwork.test',
  openPlatform: 'https://open.nuvikwork.test',
  premiumDownload: 'https://get-premium.nuvikwork.test',
} as const;

/** Where the file store serves users' images from. */
export const fileStoreOrigins = {
  userContent: 'https://content.nuvikwork.test',
  storage: 'https://storage.nuvikwork.test',
  stagingUserContent: 'https://content.staging.nuvikwork.test',
  developmentUserContent: 'https://content.test.nuvikwork.test',
  preReleaseStorage: 'https://storage.staging.nuvikwork.test',
  testBucket: 'https://bucket.test.nuvikwork.test',
} as const;

/** The messaging product. */
export const tambloOrigins = {
  login: 'https://login.tamblo.test',
  docs: 'https://docs.tamblo.test',
  openApi: 'https://api.tamblo.test',
  preReleaseOpenApi: 'https://api.staging.tamblo.test',
  olderOpenApi: 'https://oapi.tamblo.test',
  openPlatform: 'https://open.tamblo.test',
  downloads: 'https://download.tamblo.test',
  mcpGateway: 'https://mcp.tamblo.test',
  preReleaseMcpGateway: 'https://mcp.staging.tamblo.test',
} as const;

/** The low-code platform. */
export const FELTO_DESKTOP_LOGIN_ORIGINS = {
  production: 'https://www.felto.test',
  test: 'https://felto.test.nuvikwork.test',
} as const;

/** An organisation may reach the services under its own name below this suffix. */
export const customDomainSuffix = '.work.nuvikwork.test';

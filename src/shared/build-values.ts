/** The values that are fixed when the application is built. */
export interface BuildValues {
  /** The product word. It names the product in stored data and towards servers. */
  readonly product: string;
  readonly channel: 'dev' | 'canary' | 'stable';
  /** Where the package is handed out; "website" is the product's own download page. */
  readonly distributionChannel: string;
  /** True in an installed package, false under `npm start` and in tests. */
  readonly isPackaged: boolean;
  /** True in a package that is made for one customer. */
  readonly isCustomerProfileBuild: boolean;
  /** The source commit that the package was built from, or empty text. */
  readonly commitId: string;
  /** Lets "--user-data-dir=" move the device's data. It is off in release builds. */
  readonly allowsUserDataDirArgument: boolean;
  /** Selects the pre-release back end of the premium edition. */
  readonly isPremiumIamPre: boolean;
  // A customer build may replace these four. Empty text keeps the product's own value.
  readonly appIdBase: string;
  readonly deepLinkScheme: string;
  readonly cdnDomain: string;
  readonly publicWebsiteDomain: string;
}

/**
 * The bundlers replace this name with the JSON text in the variable `NUVIKWORK_BUILD_VALUES`. It is text because
 * an object would add an initializer call to every bundled module.
 */
declare const BUILD_VALUE_OVERRIDES: string | undefined;

const overridesJson = typeof BUILD_VALUE_OVERRIDES === 'string' ? BUILD_VALUE_OVERRIDES : '{}';

/**
 * The values of the running build. Code that branches on one takes it as a parameter and uses this as the
 * default, so that tests can pass another.
 */
export const buildValues: BuildValues = {
  product: 'zevudazevud',
  channel: 'stable',
  distributionChannel: 'website',
  isPackaged: false,
  isCustomerProfileBuild: false,
  commitId: '',
  allowsUserDataDirArgument: false,
  isPremiumIamPre: false,
  appIdBase: '',
  deepLinkScheme: '',
  cdnDomain: '',
  publicWebsiteDomain: '',
  ...(JSON.parse(overridesJson) as Partial<BuildValues>),
};

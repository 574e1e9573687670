/** The values that are fixed when the application is built. */
export interface BuildValues {
  /** The product word. It names the product in stored data and towards servers. */
  readonly product: string;
  /** The product's name for each locale group. */
  readonly displayNames: Readonly<Record<'default' | 'zhHans' | 'zhHant', string>>;
  /** The product's name in every language but Chinese. Empty text uses the default name. */
  readonly nonChineseDisplayName: string;
  /** The platform that a package is made for. It is empty in a build that runs where it was made. */
  readonly targetPlatform: string;
  readonly channel: 'dev' | 'canary' | 'stable';
  /** Where the package is handed out; "website" is the product's own download page. */
  readonly distributionChannel: string;
  /** True in an installed package, false under `npm start` and in tests. */
  readonly isPackaged: boolean;
  /** True in a package that is made for one customer. */
  readonly isCustomerProfileBuild: boolean;
  /** The source commit that the package was built from, or empty text. */
  readonly commitId: string;
  /** The key (PEM) that signs the product's releases. Without one, the application takes no updates. */
  readonly updatePublicKey: string;
  /** Lets "--user-data-dir=" move the device's data. It is off in release builds. */
  readonly allowsUserDataDirArgument: boolean;
  /** Describes the packages of the collaboration SDK, in a build that has it. */
  readonly collaborationSdk?: unknown;
  /** Selects the pre-release back end of the premium edition. */
  readonly isPremiumIamPre: boolean;
  /** False in a build that has no scheduled tasks. */
  readonly isCronEnabled: boolean;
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
  displayNames: { default: '努维办公', zhHans: '努维办公', zhHant: '努维办公' },
  nonChineseDisplayName: 'NuvikWork',
  targetPlatform: '',
  channel: 'stable',
  distributionChannel: 'website',
  isPackaged: false,
  isCustomerProfileBuild: false,
  commitId: '',
  updatePublicKey: '',
  allowsUserDataDirArgument: false,
  isPremiumIamPre: false,
  isCronEnabled: true,
  appIdBase: '',
  deepLinkScheme: '',
  cdnDomain: '',
  publicWebsiteDomain: '',
  ...(JSON.parse(overridesJson) as Partial<BuildValues>),
};

export type BridgeParams = Readonly<Record<string, unknown>>;

type BridgeMethod =
  | 'page.toIndex'
  | 'page.navigateSkillCenter'
  | 'expertKit.remove'
  | `skill.${SkillMethod}`
  | `connector.${ConnectorMethod}`;

type SkillMethod =
  | 'accessPolicy'
  | 'checkConflict'
  | 'detail'
  | 'disable'
  | 'enable'
  | 'examples'
  | 'getPackage'
  | 'installFromUrl'
  | 'installFromZip'
  | 'jorlKitInstall'
  | 'list'
  | 'market.install'
  | 'market.update'
  | 'remove'
  | 'update';

type ConnectorMethod =
  | 'auth'
  | 'market.install'
  | 'open'
  | 'resolveConflict'
  | 'save'
  | 'setToolEnabled'
  | 'update';

/** What market pages may ask for. What a method throws reaches the page as the error's message. */
export type MarketBridgeProtocol = Readonly<
  Record<BridgeMethod, (params: BridgeParams) => unknown>
>;

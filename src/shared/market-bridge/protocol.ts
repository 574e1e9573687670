import { toTrimmedText } from '#shared/json.ts';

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

/** The methods that one kind of page may use. */
export type BridgeHandlers = Partial<MarketBridgeProtocol>;

/** Returns a text parameter without surrounding blanks, or undefined if it is missing or empty. */
export function readText(params: BridgeParams, name: string): string | undefined {
  return toTrimmedText(params[name]) || undefined;
}

/** Returns a text parameter that the method cannot do without. */
export function requireText(params: BridgeParams, name: string): string {
  const value = readText(params, name);
  if (value === undefined) throw new Error('INVALID_PARAMS');
  return value;
}

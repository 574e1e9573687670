import type { BuiltinConnectorState } from '#shared/mcp/recommended.ts';

/** What the Apple connectors report of themselves. */
export interface AppleConnectors {
  getAppleConnectorsStatus(): Promise<{
    connectors: readonly { id: string; appName?: string; enabled: boolean }[];
  }>;
  uninstall(): Promise<void>;
}

/** What the Microsoft 365 connector reports of itself. */
export interface Microsoft365Connector {
  getStatus(): Promise<{
    enabled: boolean;
    authState: string;
    orgMode: boolean;
    subConnectors: readonly { id: string; enabled: boolean }[];
  }>;
  /** Returns whether a part is offered in the given mode. */
  isSubConnectorVisible(id: string, orgMode: boolean): boolean;
  uninstall(): Promise<void>;
}

type LocalizedText = Record<string, string>;

const authStates = new Map<string, BuiltinConnectorState['authState']>([
  ['connected', 'authenticated'],
  ['disconnected', 'unauthenticated'],
  ['expired', 'expired'],
]);

const microsoftNames: Readonly<Record<string, LocalizedText>> = {
  ms_mail: { en: 'Outlook Mail', zh: 'Outlook 邮件' },
  ms_calendar: { en: 'Outlook Calendar', zh: 'Outlook 日历' },
  ms_contacts: { en: 'Outlook Contacts', zh: 'Outlook 联系人' },
  ms_todo: { en: 'To Do', zh: '待办' },
  ms_notes: { en: 'OneNote', zh: 'OneNote' },
  ms_files: { en: 'OneDrive', zh: 'OneDrive' },
  ms_sharepoint: { en: 'SharePoint', zh: 'SharePoint' },
  ms_shared_mailbox: { en: 'Shared mailbox', zh: '共享邮箱' },
  ms_teams: { en: 'Teams', zh: 'Teams' },
  ms_directory: { en: 'Directory', zh: '通讯录' },
  ms_search: { en: 'Search', zh: '搜索' },
};

/** Returns undefined if this build has no Apple connectors. */
export async function collectAppleState(
  apple: Pick<AppleConnectors, 'getAppleConnectorsStatus'> | undefined,
): Promise<BuiltinConnectorState | undefined> {
  if (!apple) return undefined;
  const { connectors } = await apple.getAppleConnectorsStatus();
  return {
    id: 'apple',
    enabled: connectors.some(({ enabled }) => enabled),
    authState: 'none',
    capabilities: connectors.map(({ id, appName, enabled }) => ({
      id,
      displayName: { en: appName || id, zh: appName || id },
      enabled: enabled === true,
    })),
  };
}

/** Returns undefined if this build has no Microsoft 365 connector. */
export async function collectMs365State(
  microsoft: Pick<Microsoft365Connector, 'getStatus' | 'isSubConnectorVisible'> | undefined,
): Promise<BuiltinConnectorState | undefined> {
  if (!microsoft) return undefined;
  const { enabled, authState, orgMode, subConnectors } = await microsoft.getStatus();
  return {
    id: 'ms365',
    enabled,
    authState: authStates.get(authState) ?? 'none',
    capabilities: subConnectors
      .filter(({ id }) => microsoft.isSubConnectorVisible(id, orgMode))
      .map((part) => ({
        id: part.id,
        displayName: microsoftNames[part.id] ?? { en: part.id, zh: part.id },
        enabled: part.enabled,
      })),
  };
}

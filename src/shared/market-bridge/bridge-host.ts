import type { CategoryLogger } from '#shared/logger.ts';
import type { BuiltinConnectorBridgeItem } from '#shared/mcp/connector-bridge/builtin-connectors.ts';
import type { ConnectorOpenIntent } from '#shared/mcp/connector-bridge/open-intent.ts';
import type { McpConfigGroups } from '#shared/mcp/config-groups.ts';
import type { ServerConfigEdit } from '#shared/mcp/server-config.ts';
import type { BuiltinSkill, InstalledSkill } from '#shared/skills/skill-records.ts';
import type { MarketEvent } from '#shared/tracking-events/markets.ts';
import type { SkillBridgeErrorLocalizer } from './skill-errors.ts';
import type { SkillDetailRecord } from './skill-items.ts';

export interface Query<Input, Output> {
  query(input: Input): Promise<Output>;
}

export interface Mutation<Input, Output = unknown> {
  mutate(input: Input): Promise<Output>;
}

interface Folder {
  folderName: string;
}

export interface InstallResult {
  success?: unknown;
  version?: string;
  fromCache?: unknown;
}

interface PackageInstall {
  folderName?: string;
  name?: string;
  version?: string;
}

interface Plugin extends Folder {
  name: string;
  displayName?: string;
  source: 'enterprise' | 'market' | 'user';
  enterpriseSource?: { pluginId: string };
}

/** The RPC procedures behind the bridge methods. Pages and the main process reach them in their own ways. */
export interface ResourceProcedures {
  skills: {
    list: Query<void, InstalledSkill[]>;
    listOrdinary: Query<void, InstalledSkill[]>;
    listBuiltin: Query<void, BuiltinSkill[]>;
    getSkillDetail: Query<Folder & { source?: 'builtin' | 'user' }, SkillDetailRecord>;
    getMarketSkillDetail: Query<{ skillId: string }, SkillDetailRecord>;
    getSkillExamples: Query<
      Folder & { language: string },
      { examples: { id: string; title: string; description: string; prompt: string }[] }
    >;
    checkSkillConflict: Query<
      Folder & { shareId?: string; marketSkillId?: string; enterpriseInstallToken?: string },
      unknown
    >;
    getSkillPackage: Query<Folder, { fileSize: number }>;
    enableBuiltin: Mutation<Folder>;
    disableBuiltin: Mutation<Folder>;
    updateBuiltin: Mutation<Folder>;
    setSkillDisabled: Mutation<Folder & { disabled: boolean }>;
    deleteUserSkill: Mutation<Folder>;
    installMarket: Mutation<Folder & { entrySource?: string }, InstallResult>;
    installFromUrl: Mutation<
      { url: string; name: string; version?: string; forceUpdate: boolean; iconUrl?: string },
      PackageInstall
    >;
    installFromZipBase64: Mutation<
      { zipBase64: string; shareId: string; skillId?: string },
      PackageInstall & { success: boolean }
    >;
    xepoSkillInstall: Mutation<{
      skillName: string;
      version?: string;
      displayName?: string;
      entrySource?: string;
    }>;
    xepoSkillUninstall: Mutation<{ skillName: string }>;
  };
  plugins: {
    listInstalledUnified: Query<void, Plugin[]>;
    getPluginSkillDetail: Query<
      { pluginFolderName: string; skillFolderName: string },
      SkillDetailRecord
    >;
    uninstall: Mutation<Folder & { source: Plugin['source'] }>;
  };
  marketplace: {
    capabilitySettings: Query<
      void,
      {
        skill: {
          publicMarketVisible: boolean;
          personalUploadEnabled: boolean;
          teamSubmissionEnabled: boolean;
        };
      }
    >;
    enterpriseBootstrap: Query<{ contentType: 'skills' }, { eligible: boolean }>;
    getEnterpriseSkillDetail: Query<{ item: { id: string } }, SkillDetailRecord>;
    getEnterprisePluginSkillDetail: Query<
      { item: { id: string }; skillFolderName: string },
      SkillDetailRecord
    >;
    installEnterpriseSkillShare: Mutation<
      { shareId: string; installToken: string; zipBase64: string },
      PackageInstall & { success: boolean }
    >;
  };
  mcp: {
    getAllMcpConfig: Query<void, McpConfigGroups>;
    listBuiltinConnectors: Query<void, BuiltinConnectorBridgeItem[]>;
    updateCustomMcpServer: Mutation<{ serverName: string; newConfig: ServerConfigEdit }>;
    startMcpAdaptorAuth: Mutation<{ serverName: string; trigger?: string }, { success: boolean }>;
    clearMcpAuthToken: Mutation<{ serverName: string }, { success: boolean }>;
    resolveMcpEnableConflict: Mutation<
      {
        conflictPluginFolder: string;
        conflictConnectorId: string;
        resolution: 'mcp' | 'plugin';
      },
      { success?: boolean } | undefined
    >;
    setConnectorToolEnabled: Mutation<
      { serverName: string; toolName: string; enabled: boolean },
      { disabledTools: string[] }
    >;
    installMarketMcpServer: Mutation<
      { serverId: string; marketSource: 'market' | 'enterprise' },
      { success: boolean; alreadyInstalled: boolean }
    >;
  };
  auth: { status: Query<void, { isBiz: boolean }> };
}

/** A skill that a colleague has shared and that the framed page shall install. */
export interface PendingShare {
  shareId: string;
  installToken: string;
}

/** A program that a web page wants to run as a connector. */
export interface ProgramRequest {
  serverName: string;
  /** The variables as "NAME=value", the program and its arguments. */
  words: readonly string[];
}

/** What the bridge methods of web pages need. Values are read anew for each request. */
export interface BridgeHost {
  rpc: ResourceProcedures;
  log: CategoryLogger;
  language: () => string;
  localizeSkillError: SkillBridgeErrorLocalizer;
  track: (event: MarketEvent) => void;
  /** Reloads what the workbench shows of a kind that a page has changed. */
  refresh: (kind: 'skills' | 'expertKits') => Promise<void>;
  /** Opens a new task with the text in its message box. */
  openNewTask: (text: string) => void;
  openConnector: (intent: ConnectorOpenIntent) => void;
  /** Returns whether a web page may add or change a program that runs on this computer. */
  confirmProgram: (program: ProgramRequest) => Promise<boolean>;
  /** Updates a skill of the market. Returns undefined if the user keeps an edited version. */
  updateMarketSkill: (folderName: string) => Promise<InstallResult | undefined>;
  /** Changes the tab of the skill center, and opens a skill there. */
  navigateSkillCenter?: (target: { tab: 'all' | 'user'; detailSkillId?: string }) => void;
  pendingShare?: () => PendingShare | undefined;
  /** Ends the delivery of a shared skill. */
  finishShareDelivery?: () => void;
}

import * as z from 'zod';
import type { ApprovalDescription } from '../chat-session/interactions.ts';
import type { ConnectorStatus } from '../mcp/connector.ts';
import { validateFolderName } from '../skills/skill-records.ts';

export const pluginFolderSchema = z.object({
  folderName: z.string().refine(validateFolderName, 'Invalid plugin folder name'),
});

/** Holds the fields of a plugin's skill. Missing texts are left out. */
export interface PluginSkillFields {
  name: string;
  nameCn?: string;
  nameEn?: string;
  description: string;
  descriptionZh?: string;
  descriptionEn?: string;
  userInvocable?: boolean;
  argumentHint?: string;
  argumentHintZh?: string;
  argumentHintEn?: string;
}

export interface PluginSkillEntry extends PluginSkillFields {
  folderName: string;
}

export interface PluginCommandEntry {
  /** The file name without its extension. */
  name: string;
  nameEn?: string;
  description?: string;
  descriptionZh?: string;
  descriptionEn?: string;
  /** Says what the user types after the command, such as "[customer]". */
  argumentHint?: string;
  fileName: string;
}

export interface PluginConnectorRecord {
  /** The name of the server in the plugin's `.mcp.json`. */
  id: string;
  name: string;
  category?: string;
  required: boolean;
}

export interface PluginFileTreeEntry {
  /** Relative to the root, with forward slashes. */
  path: string;
  type: 'directory' | 'file';
}

/** Says which organisation's market a plugin comes from. */
export interface PluginEnterpriseOrigin {
  pluginId: string;
  ecosystemResourceId?: string;
  collectionId?: string;
  orgId?: string;
  marketVersion?: string;
  installedAt?: string;
}

export interface PluginShareOrigin {
  shareId: string;
  extensionId: string | null;
}

export interface InstalledPluginConnector extends PluginConnectorRecord {
  /** False once the user has switched the connector on. */
  disabled: boolean;
}

export type PluginSource = 'market' | 'custom' | 'enterprise';

export interface InstalledPlugin {
  folderName: string;
  name: string;
  nameCn?: string;
  nameEn?: string;
  version?: string;
  description: string;
  descriptionZh?: string;
  category?: string;
  icon?: string;
  packageName?: string;
  isCustom: boolean;
  disabled: boolean;
  /** When the plugin was installed, in milliseconds. */
  createdAt: number;
  enterpriseSource?: PluginEnterpriseOrigin;
  dovriMarket?: { pluginId: string };
  skills: PluginSkillEntry[];
  commands: PluginCommandEntry[];
  connectors: InstalledPluginConnector[];
}

/** A skill of an enabled plugin, as agents see it. */
export interface PluginSkillRecord extends PluginSkillEntry {
  pluginName: string;
  pluginFolderName: string;
  pluginPackageName?: string;
  pluginId: string;
  pluginSkillId: string;
  enabledAt: number;
}

export interface PluginCommandRecord extends PluginCommandEntry {
  pluginName: string;
  pluginFolderName: string;
  pluginPackageName?: string;
  pluginId: string;
  pluginCommandId: string;
  /** What the user types after the slash. */
  pluginCommandRouteName: string;
}

/** A program that a plugin brings, as it is shown before the installation. */
export type PluginProgram = Pick<ApprovalDescription, 'title' | 'subject' | 'details'>;

/** An installed plugin as screens and embedded pages see it. */
export interface UnifiedPlugin extends Omit<InstalledPlugin, 'connectors'> {
  displayName: string;
  source: 'market' | 'user' | 'enterprise';
  installed: true;
  installedVersion?: string;
  marketPluginId?: string;
  connectors: (InstalledPluginConnector & { status?: ConnectorStatus })[];
}

/** A plugin of the public market that is not installed. */
export interface MarketPlugin {
  marketPluginId: string;
  folderName: string;
  name: string;
  description: string;
  descriptionZh?: string;
  version?: string;
  category?: string;
  icon?: string;
  source: 'market';
  installed: false;
}

export const pluginSourceSchema = z.enum(['market', 'user', 'enterprise']);

export const pluginToggleSchema = pluginFolderSchema.extend({
  disabled: z.boolean(),
  source: pluginSourceSchema.optional(),
  marketPluginId: z.string().optional(),
  industryCode: z.string().optional(),
  operationId: z.string().optional(),
});

export type PluginToggle = z.infer<typeof pluginToggleSchema>;

import * as z from 'zod';
import type { MarketCategory } from '../mcp/market.ts';
import type {
  PluginCommandEntry,
  PluginConnectorRecord,
  PluginProgram,
  PluginFileTreeEntry,
  PluginSkillEntry,
} from '../plugins/plugin-records.ts';

/** The ids of a plugin in a featured list and in the market. */
export const featuredMarketIdsSchema = z.object({
  uuid: z.string().min(1).max(200),
  externalRef: z.string().min(1).max(200).optional(),
});

export type FeaturedMarketIds = z.infer<typeof featuredMarketIdsSchema>;

/** A plugin of the public market as lists show it. */
export interface MarketPluginCard {
  marketPluginId: string;
  marketSource: 'server' | 'local';
  source: 'market';
  folderName: string;
  name: string;
  nameCn?: string;
  description: string;
  descriptionCn?: string;
  version: string;
  author?: string;
  iconUrl?: string;
  category?: MarketCategory;
  skillCount: number;
  commandCount: number;
  connectorCount: number;
  installed: boolean;
  disabled: boolean;
  installedVersion?: string;
  hasUpdate: boolean;
}

export interface MarketPluginPage {
  plugins: MarketPluginCard[];
  totalSize: number;
  currentPage: number;
  pageSize: number;
}

/** The content of a plugin that is not installed. */
export interface RemotePluginPreview {
  pluginId: string;
  folderName: string;
  readme: string | null;
  readmeEn: string | null;
  skills: PluginSkillEntry[];
  commands: PluginCommandEntry[];
  connectors: PluginConnectorRecord[];
  programs: PluginProgram[];
  fileTree: PluginFileTreeEntry[];
  /** The text of the documents, by path. */
  files: Record<string, string>;
}

export const marketPluginSelectionSchema = z.object({
  marketPluginId: z.string().min(1).max(200),
  featuredMarketIds: featuredMarketIdsSchema.optional(),
  industryCode: z.string().max(128).optional(),
  operationId: z.string().max(128).optional(),
  /** The installed plugin to update. */
  targetFolderName: z.string().max(128).optional(),
});

export type MarketPluginSelection = z.infer<typeof marketPluginSelectionSchema>;

/** A plugin package that the user has chosen and may install. */
export interface SelectedPluginPackage {
  selectionId: string;
  folderName: string;
  name: string;
  version?: string;
  description?: string;
  /** Who has shared it. */
  sharerName?: string;
  skillCount: number;
  commandCount: number;
  programs: PluginProgram[];
  isInstalled: boolean;
}

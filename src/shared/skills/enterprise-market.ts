import * as z from 'zod';

export const enterpriseContentTypes = ['skills', 'plugins', 'connectors'] as const;

export type EnterpriseContentType = (typeof enterpriseContentTypes)[number];

/** How many skills, commands and connectors a plugin brings. */
export interface PluginContents {
  skill?: number;
  command?: number;
  connector?: number;
}

/** A skill, plugin or connector of an organisation's market. */
export interface EnterpriseMarketItem {
  id: string;
  name: string;
  displayName: string;
  displayNameEn?: string;
  description: string;
  descriptionEn?: string;
  iconUrl?: string;
  /** Empty if the market does not say. */
  version: string;
  /** The market in which the item was listed. */
  collectionId: string;
  categoryId?: string;
  contains?: PluginContents;
  source: 'enterprise';
  /** Expires after a while. */
  downloadUrl?: string;
  /** The SHA-256 digest of the package, in hexadecimal. */
  fileHash?: string;
  /** In bytes. */
  fileSize?: number;
}

export interface EnterpriseMarket {
  id: string;
  slug: string;
  name: string;
  nameEn?: string;
  description?: string;
  descriptionEn?: string;
  contentType: EnterpriseContentType;
  items: EnterpriseMarketItem[];
}

/** Pages count from 1. */
export interface EnterpriseMarketPage {
  currentPage: number;
  pageSize: number;
  totalSize: number;
  lastPage: number;
}

export interface EnterpriseMarketList {
  contentType: EnterpriseContentType;
  markets: EnterpriseMarket[];
  page?: EnterpriseMarketPage;
}

export interface EnterpriseCategory {
  id: string;
  name: string;
  nameEn?: string;
  sortOrder?: number;
}

export interface EnterpriseCategoryList {
  contentType: EnterpriseContentType;
  categories: EnterpriseCategory[];
}

/** What an organisation allows its members to do with one kind of resource. */
export interface CapabilityEntry {
  publicMarketVisible: boolean;
  personalUploadEnabled: boolean;
  teamSubmissionEnabled: boolean;
}

export type CapabilityKind = 'skill' | 'plugin' | 'connector';

export type CapabilitySettings = Record<CapabilityKind, CapabilityEntry>;

/** How the organisation's market is offered on one screen. */
export interface EntryMode {
  customEntryEnabled: boolean;
  customEntryMode?: 'enterprise_market' | 'private_market';
  /** The market's name by language. */
  customEntryNameI18n?: Record<string, string>;
  customEntryPriorityEnabled: boolean;
}

/** Empty without an organisation. */
export interface EnterpriseEntryModes {
  skill?: EntryMode;
  connector?: EntryMode;
  expertKit?: EntryMode;
}

/** The settings of each kind of resource, with the entry mode of its screen. */
export type MarketCapabilities = Record<CapabilityKind, CapabilityEntry & Partial<EntryMode>>;

export type MarketUnavailableReason = 'unauthorized' | 'not_deployed' | 'error';

export interface EnterpriseBootstrap {
  /** Whether the organisation has a market for this account. */
  eligible: boolean;
  organizationId?: string;
  unavailableReason?: MarketUnavailableReason;
}

/** A web page of the organisation's market and the origins with which it may exchange messages. */
export interface MarketFrame {
  url: string;
  allowedOrigins: string[];
}

export const marketFrameKeys = ['skill', 'plugin', 'connector', 'expertKit'] as const;

export type MarketFrames = Partial<Record<(typeof marketFrameKeys)[number], MarketFrame>>;

export type MarketAuthOutcome =
  | 'AUTH_REQUIRED'
  | 'AUTH_CONTEXT_CHANGED'
  | 'MARKET_AUTH_UNAVAILABLE';

export interface EnterpriseSubmission {
  submissionId: string;
  type: 'skill' | 'plugin' | 'connector';
  /** "pending", "approved", "rejected" and others. */
  status: string;
  userId?: string;
  name?: string;
  nameCn?: string;
  description?: string;
  descriptionCn?: string;
  version?: string;
  clients: string[];
  rejectReason?: string;
  resourceRef?: string;
  /** In milliseconds since the epoch. */
  reviewedAt?: number;
  createdAt?: number;
  updatedAt?: number;
}

export interface EnterpriseSubmissionList {
  submissions: EnterpriseSubmission[];
  totalSize: number;
}

export interface ManagedResourcesEntry {
  resourceType: 'skill' | 'expert_kit' | 'connector';
  count: number;
  names: string[];
}

/** What an organisation has installed and updated on a member's computer. */
export interface ManagedResourcesNotice {
  installed: ManagedResourcesEntry[];
  updated: ManagedResourcesEntry[];
}

/** What a plugin package says of itself before it is submitted. */
export interface PluginDraftPreview {
  name: string;
  displayNameCn?: string;
  displayNameEn?: string;
  version?: string;
}

const id = z.string().trim().min(1).max(256);

export const enterpriseContentTypeSchema = z.object({
  contentType: z.enum(enterpriseContentTypes),
});

export const enterpriseMarketQuerySchema = enterpriseContentTypeSchema.extend({
  keyword: z.string().trim().max(200).optional(),
  page: z.int().min(1).optional(),
  pageSize: z.int().min(1).max(100).optional(),
});

export type EnterpriseMarketQuery = z.infer<typeof enterpriseMarketQuerySchema>;

/** Names an item. Its download address and digest always come from the market, never from a page. */
export const enterpriseItemSchema = z.object({
  item: z.object({ id, name: z.string().max(256).optional() }),
});

export const submissionDraftSchema = z.object({
  folderName: id,
  displayName: z.string().trim().min(1).max(200),
  displayNameCn: z.string().trim().max(200).optional(),
  description: z.string().trim().max(4000).optional(),
  descriptionCn: z.string().trim().max(4000).optional(),
  version: z.string().trim().max(64).optional(),
  categoryId: id.optional(),
});

export type SubmissionDraft = z.infer<typeof submissionDraftSchema>;

/** The connector is named by its key in the user's configuration. */
export const connectorSubmissionSchema = z.object({
  serverName: id,
  displayName: z.string().trim().min(1).max(200),
  displayNameCn: z.string().max(200).optional(),
  description: z.string().max(4000).optional(),
  version: z.string().max(64).optional(),
});

export const submissionQuerySchema = z.object({
  type: z.enum(['skill', 'plugin', 'connector']).optional(),
  status: z.string().max(64).optional(),
  page: z.int().min(1).default(1),
  pageSize: z.int().min(1).max(100).default(50),
});

export type SubmissionQuery = z.infer<typeof submissionQuerySchema>;

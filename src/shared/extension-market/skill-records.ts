import * as z from 'zod';
import type { MarketCategory } from '../mcp/market.ts';

export const marketListSchema = z.object({
  keyword: z.string().trim().max(200).optional(),
  category: z.string().max(200).optional(),
  sortBy: z.string().max(64).optional(),
  page: z.int().min(1).optional(),
  pageSize: z.int().min(1).max(100).optional(),
  industryCode: z.string().max(128).optional(),
});

export type MarketListQuery = z.infer<typeof marketListSchema>;

/** A skill of the public market as lists show it. */
export interface MarketSkillCard {
  id: string;
  name: string;
  nameCn?: string;
  description: string;
  descriptionCn?: string;
  version: string;
  author?: string;
  iconUrl?: string;
  tags: readonly string[];
  category?: MarketCategory;
  installed: boolean;
  installedVersion?: string;
  hasUpdate: boolean;
  /** The installed skill's folder. */
  installFolderName?: string;
}

export interface MarketSkillPage {
  skills: MarketSkillCard[];
  totalSize: number;
  currentPage: number;
  pageSize: number;
  /** True if the market could not be reached and the list is the last known one. */
  isOffline: boolean;
}

export interface CategoryDictionary {
  /** Identifies the industry that the categories are for. */
  sourceKey: string;
  categories: MarketCategory[];
}

/** What an installation will do. The token is valid for one attempt in the window that asked. */
export interface SkillInstallPreview {
  previewToken: string;
  folderName: string;
  name: string;
  nameCn?: string;
  description: string;
  descriptionCn?: string;
  version: string;
  author: string | null;
}

export interface SharedLink {
  shareId: string;
  shareUrl: string;
  /** An ISO time, or null if the link does not expire. */
  expiresAt: string | null;
}

export interface UploadedSkillMetadata {
  name: string;
  description: string;
  version?: string;
}

/** The outcome of installing a skill from disk. `tempDir` identifies a package that waits for a decision. */
export type SkillUploadResult =
  | {
      success: true;
      folderName: string;
      name: string;
      nameCn?: string;
      description: string;
      version?: string;
    }
  | {
      success: false;
      requireConfig: true;
      configReason: 'missing-name' | 'missing-description';
      tempDir: string;
      parsedMetadata: UploadedSkillMetadata;
    }
  | {
      success: false;
      requireOverwrite: true;
      tempDir: string;
      skillName: string;
      metadata: UploadedSkillMetadata;
    };

export const uploadKindSchema = z.object({ kind: z.enum(['file', 'folder']).default('file') });

export const uploadDecisionSchema = z.object({
  tempDir: z.uuid(),
  overwrite: z.boolean().optional(),
  name: z.string().trim().min(1).max(64).optional(),
  description: z.string().trim().min(1).max(1024).optional(),
});

export type UploadDecision = z.infer<typeof uploadDecisionSchema>;

export const skillSubmissionSchema = z.object({
  source: z.object({ kind: z.string(), folderName: z.string().min(1).max(128) }),
  form: z.object({
    nameCn: z.string().max(128).optional(),
    category: z.string().max(128).optional(),
  }),
});

export type SkillSubmissionInput = z.infer<typeof skillSubmissionSchema>;

/** A skill that the user has submitted to the public market. */
export interface SkillSubmission {
  submissionId: string;
  status: string;
  name: string;
  nameCn?: string;
  description?: string;
  version?: string;
  category?: string;
  rejectReason?: string;
  /** What the market lets the user do, such as "resubmit". */
  availableActions: string[];
  createdAt?: number;
  updatedAt?: number;
}

export interface SkillSubmissionList {
  submissions: SkillSubmission[];
  page: { currentPage: number; pageSize: number; totalSize: number; lastPage: number };
}

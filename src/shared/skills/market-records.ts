import * as z from 'zod';
import { validateFolderName } from './skill-records.ts';

/** Describes a skill of the public market that need not be installed. */
export interface MarketSkillDetail {
  legacySkillId?: string;
  name: string;
  description: string;
  descriptionZh?: string;
  /** Holds the instructions for the agent. */
  markdown: string;
  tags: readonly string[];
  /** Names the industries whose users see the skill. Undefined if the market did not say. */
  visibleIndustries?: readonly string[];
}

/** Says what an install would meet in the skills folder. */
export interface SkillConflict {
  type: 'builtin_conflict' | 'no_conflict' | 'same_source' | 'different_source';
  existingVersion?: string;
}

/** Says how far the organisation's command-line tools are. */
export interface CliReadiness {
  installed: boolean;
  installing: boolean;
}

export interface SkillAnnouncement {
  id: string;
  title: string;
  text?: string;
  links?: readonly { label: string; target: string }[];
}

/** One row of the list that other surfaces show. */
export interface DisplayedSkill {
  name: string;
  description: string;
  status: 'enabled' | 'disabled' | 'not_enabled';
  source: 'builtin' | 'user';
}

export interface MarketInstallResult {
  success: true;
  version: string;
  fromCache?: boolean;
}

export interface SharedInstallResult {
  success: true;
  folderName: string;
  name?: string;
  version: string;
}

const folderName = z.string().refine(validateFolderName, 'Invalid skill folder name');
const id = z.string().min(1).max(256);

export const skillConflictSchema = z.object({
  folderName,
  shareId: id.optional(),
  marketSkillId: id.optional(),
  enterpriseInstallToken: id.optional(),
});

/** The main process sets where a package comes from, so a page cannot claim another origin. */
export const packageUrlSchema = z.object({
  url: z.url().max(4096),
  name: id.optional(),
  version: z.string().max(128).optional(),
  forceUpdate: z.boolean().optional(),
  iconUrl: z.url().max(4096).optional(),
});

export const sharedZipSchema = z.object({
  zipBase64: z.string(),
  shareId: id,
  skillId: id.optional(),
});

export type PackageUrlRequest = z.infer<typeof packageUrlSchema>;
export type SharedZipRequest = z.infer<typeof sharedZipSchema>;
export type SkillConflictRequest = z.infer<typeof skillConflictSchema>;

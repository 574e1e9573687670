import * as z from 'zod';
import type { ReferenceKitNames } from './names.ts';

export { referenceKitDisplayName, type ReferenceKitNames } from './names.ts';

/** The name of a kit and of its folder: one path segment that is not hidden. */
export const referenceKitNameSchema = z.string().regex(/^(?!\.)[^/\p{Cc}]{1,128}$/u);

const displayName = z
  .string()
  .trim()
  .min(1)
  .max(100)
  .regex(/^\P{Cc}*$/u);
export const referenceKitLabelSchemas = {
  nameDisplay: displayName,
  description: z.string().trim().max(2000),
};

/** What pages ask of the kits. Each command is named by its operation. */
export const referenceKitPageCommandSchema = z.discriminatedUnion('operation', [
  z.object({ operation: z.literal('mineDetail'), name: referenceKitNameSchema }),
  z.object({
    operation: z.literal('mineRename'),
    name: referenceKitNameSchema,
    ...referenceKitLabelSchemas,
  }),
  z.object({
    operation: z.literal('marketList'),
    page: z.int().min(1),
    query: z.string().trim().min(1).max(200).optional(),
    categoryCode: z.string().min(1).max(200).optional(),
  }),
]);

export type ReferenceKitSource = 'market' | 'personal';
export type ReferenceKitFileKind = 'audio' | 'document' | 'image' | 'other' | 'text' | 'video';

/** Describes a kit in the list. */
export interface ReferenceKitRecordView extends ReferenceKitNames {
  id: string;
  marketId: string | null;
  source: ReferenceKitSource;
  description: string;
  tags: string[];
  categories: string[];
  /** The addresses of its pictures. */
  covers: string[];
  /** The beginning of its text, for a kit without covers. */
  markdownPreview?: string;
  resourceCount: number;
  addedAt: string;
  lastUsedAt: string | null;
}

export interface ReferenceKitFileView {
  name: string;
  kind: ReferenceKitFileKind;
  /** In bytes, as a decimal number. */
  size: string | null;
  /** In seconds. */
  duration: number | null;
  url: string | null;
  coverUrl: string | null;
  /** The link targets by which the kit's text refers to the file. */
  linkHrefs?: string[];
  /** Only for text files: their text, or null if it is too long. */
  textContent?: string | null;
}

export interface ReferenceKitInputSuggestion {
  name: string;
  description: string;
}

/** Describes one kit in full. */
export interface ReferenceKitDetailView extends ReferenceKitNames {
  id: string;
  source: ReferenceKitSource;
  marketId: string | null;
  description: string;
  author: string | null;
  createdAt: string;
  coverUrl: string | null;
  files: ReferenceKitFileView[];
  recommendedPrompt: string | null;
  inputSuggestions: ReferenceKitInputSuggestion[];
  markdown: string;
  /** The addresses of the files that the text embeds, by the target that the text gives. */
  assetUrls: Record<string, string>;
  revision: number | null;
}

/** The user's kits, and the market kits that are being added. */
export interface ReferenceKitList {
  items: ReferenceKitRecordView[];
  adding: { marketId: string; progress: ReferenceKitProgress }[];
}

/** Counts the files of a market kit that is being downloaded. */
export interface ReferenceKitProgress {
  done: number;
  total: number;
}

import * as z from 'zod';

/** The file of a template that holds its design. Templates that only have sample pages lack it. */
export const presentationFile = 'template.pptx';

/** Names of folders that every system accepts. */
export const templateNameSchema = z
  .string()
  .trim()
  .max(80)
  .regex(/^[^\s.\\/:*?"<>|\p{Cc}](?:[^\\/:*?"<>|\p{Cc}]*[^\s.\\/:*?"<>|\p{Cc}])?$/u)
  .refine((name) => !/^(?:con|prn|aux|nul|com\d|lpt\d)(?:\.|$)/i.test(name));

/** One template as lists show it. */
export interface SlidesTemplate {
  id: string;
  /** The key of a text that replaces the name. Only templates of the application have one. */
  titleKey?: string;
  descriptionKey?: string;
  title: string;
  description?: string;
  /** The user can rename and delete their own templates. */
  source: 'user' | 'builtin';
  preview: {
    imageUrl?: string;
    swatches: string[];
    /** The relative paths of the sample pages. */
    htmlPreviewPaths: string[];
  };
  /** What a message attaches, so that the agent works with the template. */
  attachment: { path: string; size: number };
  hasPresentation: boolean;
}

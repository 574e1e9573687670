import * as z from 'zod';

// Records of the market's own services as they are sent.

const text = z.string().nullish();
const numeric = z.union([z.number(), z.string()]).nullish();

/** A skill that somebody has shared. */
export const sharedSkillSchema = z.looseObject({
  share_id: z.string(),
  skill_name: text,
  folder_name: z.string(),
  description: text,
  author: text,
  skill_version: text,
  /** "user" or "marketplace". */
  source_type: text,
  skill_id: text,
  download_url: z.string(),
  file_size: numeric,
  file_hash: text,
  sharer_id: text,
  sharer_name: text,
  created_at: numeric,
  /** Milliseconds since 1970. "0" and an empty text mean that the share does not expire. */
  expires_at: numeric,
  status: text,
});

/** The address and the form fields with which one package can be uploaded. */
export const uploadCredentialsSchema = z.object({
  upload_id: z.string().min(1),
  bucket_endpoint: z.string().min(1),
  form_data: z.record(z.string(), z.string()),
});

export const createdShareSchema = z.looseObject({
  share_id: z.string().min(1),
  share_url: z.string().min(1),
  expires_at: numeric,
});

export const versionCheckSchema = z.looseObject({
  versions: z.record(z.string(), z.string()).default({}),
  not_found: z.array(z.string()).default([]),
});

export type SharedSkillRecord = z.infer<typeof sharedSkillSchema>;
export type UploadCredentials = z.infer<typeof uploadCredentialsSchema>;
export type VersionCheck = z.infer<typeof versionCheckSchema>;

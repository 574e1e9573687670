import * as z from 'zod/mini';
import { pageOf } from './records.ts';

/**
 * The drive of a space is below `spaceDrivePath`. A failure's body is a `DriveFailure`, and the header `X-Request-Id`
 * names the request.
 *
 * | request                                                 | body                      | answer                     |
 * | ------------------------------------------------------- | ------------------------- | -------------------------- |
 * | GET `<collection>/directories/children?path&cursor&limit` |                         | `DrivePage`                |
 * | GET `<collection>/entries?path`                         |                           | `DriveEntry`               |
 * | GET `<collection>/entries?query&cursor&limit`           |                           | `DrivePage`                |
 * | GET `entries/<id>`                                      |                           | `DriveEntry`               |
 * | GET `entries/<id>/download`                             |                           | `DriveDownload`            |
 * | GET `entries/<id>/preview`                              |                           | `DrivePreview`             |
 * | POST `materials/directories`                            | `createDirectorySchema`   | `DriveEntry`               |
 * | POST `materials/links`                                  | `createDriveLinkSchema`   | `DriveEntry`               |
 * | POST `materials/entries/move`                           | `moveDriveEntrySchema`    | `DriveEntry`               |
 * | POST `<collection>/entries/delete`                      | `deleteDriveEntriesSchema`| `{ deleted_ids }`          |
 * | POST `<collection>/imports`                             | `importDriveEntrySchema`  | `DriveEntry`               |
 * | POST `<collection>/uploads`                             | `createDriveUploadSchema` | `DriveUpload`              |
 * | GET, DELETE `uploads/<id>`, POST `uploads/<id>/complete`|                           | `DriveUpload`              |
 */
export const driveCollectionSchema = z.enum(['materials', 'attachments']);
export type DriveCollection = z.infer<typeof driveCollectionSchema>;

export const MAX_DRIVE_FILE_BYTES = 2 * 1024 ** 3;

/**
 * Accepts an absolute path without empty or relative segments, backslashes or control characters. A name has up to 255
 * characters, as on a disk, and the suffix of a conflict path.
 */
export const drivePathSchema = z
  .string()
  .check(
    z.normalize('NFC'),
    z.maxLength(1024),
    z.regex(/^(?:\/(?!\.\.?(?:\/|$))[^/\\\p{Cc}\p{Cs}]{1,260})+$/u),
  );

export const driveEntrySchema = z.looseObject({
  id: z.string(),
  collection: driveCollectionSchema,
  /** A "reference" is a document of a connected source. */
  type: z.enum(['file', 'directory', 'link', 'reference']),
  path: z.string(),
  /** Changes with every change of the entry. */
  version: z.string(),
  size_bytes: z.int(),
  /** Only for a file. */
  mime_type: z.optional(z.string()),
  /** Only for a link. */
  url: z.optional(z.string()),
  /** The member who has added it. */
  created_by: z.object({ id: z.string(), name: z.string() }),
  created_at: z.string(),
  updated_at: z.string(),
});
export type DriveEntry = z.infer<typeof driveEntrySchema>;

/** Directories come first, then the names in their order. */
export const drivePageSchema = pageOf(driveEntrySchema);
export type DrivePage = z.infer<typeof drivePageSchema>;

/** Creates the missing directories above it, too. */
export const createDirectorySchema = z.object({ path: drivePathSchema });

export const createDriveLinkSchema = z.object({
  path: drivePathSchema,
  url: z.url({ protocol: /^https?$/ }).check(z.maxLength(4096)),
});

/** Moves or renames an entry, with all that is in it. Fails with "path_exists" if the target is taken. */
export const moveDriveEntrySchema = z.object({
  id: z.string(),
  path: drivePathSchema,
  expected_version: z.optional(z.string()),
});

/** Directories are deleted with their content. Fails with "version_conflict", and deletes nothing, if an entry has changed. */
export const deleteDriveEntriesSchema = z.object({
  entries: z
    .array(z.object({ id: z.string(), expected_version: z.optional(z.string()) }))
    .check(z.minLength(1), z.maxLength(1000)),
});

/** Copies a file of the space's other collection, for example one that came with a message. */
export const importDriveEntrySchema = z.object({ id: z.string(), path: drivePathSchema });

/**
 * Without `expected_version`, the upload creates a file, and fails with "path_exists" if there is one. If another upload takes
 * the path in the meantime, the file arrives under a conflict path. With it, the upload replaces that version.
 */
export const createDriveUploadSchema = z.object({
  path: drivePathSchema,
  size_bytes: z.int().check(z.minimum(0), z.maximum(MAX_DRIVE_FILE_BYTES)),
  expected_version: z.optional(z.string()),
});

/** Where to send the bytes. Nothing else than these headers is needed. */
export const driveUploadTargetSchema = z.object({
  method: z.literal('PUT'),
  url: z.string(),
  headers: z.record(z.string(), z.string()),
});
export type DriveUploadTarget = z.infer<typeof driveUploadTargetSchema>;

export const driveUploadSchema = z.looseObject({
  upload_id: z.string(),
  request_id: z.optional(z.string()),
  state: z.enum(['pending', 'completed', 'cancelled', 'expired']),
  upload_mode: z.enum(['single', 'multipart']),
  size_bytes: z.int(),
  /** Where the file is going to be. */
  path: z.string(),
  /** Only for a pending upload in the mode "single". */
  upload: z.optional(driveUploadTargetSchema),
  /** Only for a pending upload in the mode "multipart". */
  multipart: z.optional(
    z.object({
      parts: z.array(
        z.looseObject({
          part_number: z.int(),
          offset_bytes: z.int(),
          size_bytes: z.int(),
          is_received: z.boolean(),
          upload: driveUploadTargetSchema,
        }),
      ),
    }),
  ),
  /** What a completed upload has become, unless it has been deleted since. */
  entry: z.optional(driveEntrySchema),
});
export type DriveUpload = z.infer<typeof driveUploadSchema>;

export const driveDownloadSchema = z.looseObject({
  url: z.string(),
  /** In seconds. */
  url_expires_in: z.number(),
});
export type DriveDownload = z.infer<typeof driveDownloadSchema>;

export const drivePreviewSchema = z.looseObject({
  type: z.string(),
  viewer: z.optional(z.string()),
  mime_type: z.optional(z.string()),
  file_name: z.optional(z.string()),
  size_bytes: z.optional(z.number()),
  version: z.optional(z.string()),
  /** Only for the type "direct". */
  url: z.optional(z.string()),
  url_expires_in: z.optional(z.number()),
  /** Only for the type "weboffice". */
  weboffice: z.optional(z.looseObject({ permission: z.string(), weboffice_url: z.string() })),
});
export type DrivePreview = z.infer<typeof drivePreviewSchema>;

export const driveFailureSchema = z.object({
  /**
   * "invalid_request", "not_found", "path_exists", "version_conflict", "not_a_file", "not_a_directory", "storage_full",
   * "upload_not_pending", "upload_incomplete" or "invalid_upload_part".
   */
  error: z.string(),
  message: z.string(),
  request_id: z.string(),
});
export type DriveFailure = z.infer<typeof driveFailureSchema>;

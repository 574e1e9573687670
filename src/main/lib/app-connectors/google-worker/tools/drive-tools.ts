import * as z from 'zod';
import type { googleSubConnectors } from '#shared/app-connectors/google-tools.ts';
import {
  addDriveComment,
  anyoneWithLink,
  copyDriveFile,
  createDriveFolder,
  listDriveAccess,
  moveDriveFile,
  removeDriveAccess,
  renameDriveFile,
  shareDriveFile,
  trashDriveFile,
} from '../drive/change-files.ts';
import { parseDriveFileId } from '../drive/drive-id.ts';
import { downloadDriveFile, readDriveFile } from '../drive/file-content.ts';
import {
  getDriveFileMetadata,
  getDriveProfile,
  listDriveComments,
  listDriveFolder,
  listRecentDocuments,
  searchDrive,
} from '../drive/read-files.ts';
import { type GoogleTool, tool, writeAction } from './google-tool.ts';

const file = z.string().min(1).describe('The id or the address of a file');
const folder = z.string().min(1).describe('The id or the address of a folder, or "root"');
const name = z.string().min(1);
const pageToken = z.string().optional().describe('The nextPageToken of the previous page');
const defaultFields =
  'id,name,mimeType,size,description,createdTime,modifiedTime,owners(displayName,emailAddress),lastModifyingUser(displayName),shared,parents,webViewLink';

export const driveTools: Record<keyof typeof googleSubConnectors.google_drive, GoogleTool> = {
  drive_search: tool(
    'Finds files and folders by name, content, type or date.',
    z.strictObject({
      text: z.string().optional().describe('Words in the name or the content'),
      type: z
        .string()
        .optional()
        .describe('"document", "spreadsheet", "presentation", "folder", "pdf" or a MIME type'),
      modified_after: z.string().optional().describe('Such as 2026-03-02T00:00:00Z'),
      page_size: z.number().int().optional().describe('At most 100, by default 20'),
      page_token: pageToken,
    }),
    searchDrive,
  ),
  drive_list_recent: tool(
    'Lists the documents, spreadsheets and presentations that changed last.',
    z.strictObject({
      top_k: z.number().int().optional().describe('At most 50, by default 10'),
      require_viewed_by_user: z
        .boolean()
        .optional()
        .describe('Leaves out what the user has not opened'),
    }),
    listRecentDocuments,
  ),
  drive_list_folder: tool(
    'Lists the files in a folder, newest first.',
    z.strictObject({
      url: folder,
      top_k: z.number().int().optional().describe('At most 1000, by default 100'),
    }),
    listDriveFolder,
  ),
  drive_get_file: tool(
    'Returns the details of a file, such as owner, size and date.',
    z.strictObject({ file }),
    (google, input) =>
      getDriveFileMetadata(google, {
        fileId: parseDriveFileId(input.file),
        fields: defaultFields,
        supportsAllDrives: true,
      }),
  ),
  drive_read_file: tool(
    'Returns the text of a document, a spreadsheet (its first sheet), a presentation or a text file.',
    z.strictObject({
      file,
      offset: z.number().int().min(0).optional().describe('The next_offset of the previous page'),
    }),
    readDriveFile,
  ),
  drive_download_file: tool(
    "Saves a file in the user's downloads folder and returns its path.",
    z.strictObject({
      file,
      format: z
        .enum(['pdf', 'txt', 'csv', 'html'])
        .optional()
        .describe('For a Google document. By default docx, xlsx or pptx'),
    }),
    downloadDriveFile,
  ),
  drive_get_profile: tool(
    'Returns the name and the e-mail address of the signed-in user.',
    z.strictObject({}),
    getDriveProfile,
  ),
  drive_list_comments: tool(
    'Lists the comments on a file with their replies.',
    z.strictObject({
      file,
      include_deleted: z.boolean().optional(),
      page_size: z.number().int().optional().describe('At most 100, by default 50'),
      page_token: pageToken,
    }),
    (google, { file: target, ...options }) =>
      listDriveComments(google, {
        ...options,
        fileId: parseDriveFileId(target),
        label: 'drive.list_comments',
      }),
  ),
  drive_list_access: tool('Lists who may open a file.', z.strictObject({ file }), listDriveAccess),
  drive_upload_file: tool(
    'Uploads a local file.',
    z.strictObject({
      file_path: z.string().describe('An absolute path'),
      title: z.string().optional().describe('By default the name of the file'),
      folder: folder.optional(),
      convert_to_native: z
        .enum(['document', 'spreadsheet', 'presentation'])
        .optional()
        .describe('Makes it editable in Google Docs, Sheets or Slides'),
      source_mime_type: z.string().optional().describe('If the name does not tell the type'),
    }),
    writeAction('drive.upload_file'),
  ),
  drive_create_folder: tool(
    'Creates a folder.',
    z.strictObject({ name, parent: folder.optional() }),
    createDriveFolder,
  ),
  drive_copy_file: tool(
    'Copies a file.',
    z.strictObject({ file, name: name.optional(), folder: folder.optional() }),
    copyDriveFile,
  ),
  drive_move_file: tool(
    'Moves a file to another folder.',
    z.strictObject({ file, folder }),
    moveDriveFile,
  ),
  drive_rename_file: tool('Renames a file.', z.strictObject({ file, name }), renameDriveFile),
  drive_trash_file: tool(
    'Moves a file to the trash, from which it disappears after 30 days.',
    z.strictObject({ file }),
    trashDriveFile,
  ),
  drive_add_comment: tool(
    'Adds a comment to a file, or a reply to a comment. The others in the file see it.',
    z.strictObject({
      file,
      comment: z.string().min(1),
      reply_to_comment_id: z.string().optional(),
    }),
    addDriveComment,
  ),
  drive_share_file: tool(
    'Gives a person access to a file and tells them by mail, or opens it to everybody who has the link.',
    z.strictObject({
      file,
      share_with: z.string().describe(`An e-mail address or "${anyoneWithLink}"`),
      role: z.enum(['reader', 'commenter', 'writer']),
      message: z.string().optional(),
    }),
    shareDriveFile,
  ),
  drive_remove_access: tool(
    'Takes away the access that a person or the link has to a file.',
    z.strictObject({
      file,
      remove_from: z.string().describe(`An e-mail address or "${anyoneWithLink}"`),
    }),
    removeDriveAccess,
  ),
};

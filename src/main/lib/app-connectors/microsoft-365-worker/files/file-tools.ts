import { createRootedTool, type Microsoft365Tool } from '../tools/tool.ts';
import {
  copyFile,
  createFolder,
  deleteFile,
  moveFile,
  removeAccess,
  shareFile,
  uploadFile,
} from './change-files.ts';
import {
  downloadFile,
  getFile,
  listAccess,
  listFiles,
  readTextFile,
  searchFiles,
} from './read-files.ts';

/** The user's own drive. Ids and links may lead to items in other drives. */
export const ownDrive = { shape: {}, toRoot: () => '/me/drive' };

export const fileTools: Microsoft365Tool[] = [
  createRootedTool('ms_files_search', searchFiles, ownDrive),
  createRootedTool('ms_files_list', listFiles, ownDrive),
  createRootedTool('ms_files_get', getFile, ownDrive),
  createRootedTool('ms_files_read', readTextFile, ownDrive),
  createRootedTool('ms_files_download', downloadFile, ownDrive),
  createRootedTool('ms_files_list_access', listAccess, ownDrive),
  createRootedTool('ms_files_upload', uploadFile, ownDrive),
  createRootedTool('ms_files_create_folder', createFolder, ownDrive),
  createRootedTool('ms_files_move', moveFile, ownDrive),
  createRootedTool('ms_files_copy', copyFile, ownDrive),
  createRootedTool('ms_files_delete', deleteFile, ownDrive),
  createRootedTool('ms_files_share', shareFile, ownDrive),
  createRootedTool('ms_files_remove_access', removeAccess, ownDrive),
];

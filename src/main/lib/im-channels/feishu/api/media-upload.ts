import { stat } from 'node:fs/promises';
import path from 'node:path';
import { readDeliverableFile } from '../../framework/media/deliverable-files.ts';
import type { FeishuAnswer, FeishuApi } from './feishu-api.ts';

/** The platform's limits. */
export const maxImageBytes = 10 * 1024 * 1024;
const maxFileBytes = 30 * 1024 * 1024;
const uploadTimeoutMs = 120_000;

/** The types that the platform can preview. It takes all others as a "stream". */
const fileTypes: Readonly<Record<string, string>> = {
  '.pdf': 'pdf',
  '.doc': 'doc',
  '.docx': 'doc',
  '.xls': 'xls',
  '.xlsx': 'xls',
  '.ppt': 'ppt',
  '.pptx': 'ppt',
};

/** Uploads a picture and returns its key. */
export async function uploadImage(api: FeishuApi, file: string): Promise<string> {
  const form = new FormData();
  form.set('image_type', 'message');
  form.set('image', new Blob([await readDeliverableFile(file)]), path.basename(file));
  return upload(api, '/im/v1/images', form, 'image_key');
}

/** Uploads any other file and returns its key. */
export async function uploadFile(api: FeishuApi, file: string, fileName: string): Promise<string> {
  // A large video would otherwise be read into memory first.
  if ((await stat(file)).size > maxFileBytes) throw new Error('The file is larger than 30 MB');
  const content = await readDeliverableFile(file);
  const form = new FormData();
  form.set('file_type', fileTypes[path.extname(fileName).toLowerCase()] ?? 'stream');
  form.set('file_name', fileName);
  form.set('file', new Blob([content]), fileName);
  return upload(api, '/im/v1/files', form, 'file_key');
}

async function upload(
  api: FeishuApi,
  address: string,
  form: FormData,
  field: 'image_key' | 'file_key',
): Promise<string> {
  const response = await api.call(address, {
    method: 'POST',
    body: form,
    timeoutMs: uploadTimeoutMs,
  });
  const { code, msg, data } = (await response.json()) as FeishuAnswer<Record<string, string>>;
  const key = data?.[field];
  if (code !== 0 || !key) throw new Error(`Upload failed: ${response.status} ${msg ?? ''}`);
  return key;
}

import { stat } from 'node:fs/promises';
import path from 'node:path';
import type { Attachment, UploadSession } from '@microsoft/microsoft-graph-types';
import { lookup } from 'mime-types';
import * as z from 'zod';
import { assertUnmoved, readJudgedFile } from '#platform/system/judged-path.ts';
import { saveDownload } from '../files/download-destination.ts';
import { mailPartSize, uploadInParts } from '../files/upload-session.ts';
import type { GraphClient } from '../graph/graph-client.ts';
import { graphPath } from '../graph/graph-path.ts';
import { formatAttachment } from './message-text.ts';
import { rooted, type ToolCall } from '../tools/tool.ts';

/** The service takes larger files only in parts. */
const maxSimpleSize = 3_000_000;

export const attachmentsInput = z
  .array(z.string())
  .max(50)
  .optional()
  .describe('Absolute paths of the files to attach');

/** Throws before anything is sent if a file is missing. */
export async function checkAttachments(files: readonly string[] = []): Promise<void> {
  for (const file of files) {
    if (!path.isAbsolute(file)) throw new Error(`${file} is not an absolute path`);
    const stats = await stat(file).catch(() => undefined);
    if (!stats?.isFile()) throw new Error(`There is no file ${file}`);
  }
}

/** Attaches local files to a draft. `message` is its path. */
export async function attachFiles(
  graph: GraphClient,
  message: string,
  files: readonly string[] = [],
): Promise<void> {
  for (const file of files) {
    const { size } = await stat(file);
    const name = path.basename(file);
    const contentType = lookup(name) || 'application/octet-stream';
    if (size < maxSimpleSize) {
      await graph.post(
        `${message}/attachments`,
        {
          '@odata.type': '#microsoft.graph.fileAttachment',
          name,
          contentType,
          contentBytes: (await readJudgedFile(await assertUnmoved(file))).toString('base64'),
        },
        { isTransfer: true },
      );
      continue;
    }
    const session = await graph.post<UploadSession>(`${message}/attachments/createUploadSession`, {
      AttachmentItem: { attachmentType: 'file', name, size, contentType },
    });
    await uploadInParts(graph, session, { localPath: file, partSize: mailPartSize });
  }
}

export const saveAttachments = rooted({
  description:
    "Save the attachments of an e-mail as files, in the user's downloads unless another folder is named.",
  shape: {
    message_id: z.string(),
    attachment_ids: z
      .array(z.string())
      .optional()
      .describe('Only these; otherwise all that are not part of the text'),
    output_dir: z.string().optional().describe('Absolute path of a folder'),
  },
  run: async ({ message_id: id, attachment_ids: wanted, output_dir: outputDir }, call, root) => {
    const list = root + graphPath`/messages/${id}/attachments`;
    const attachments = await call.graph.getAll<Attachment>(list, {
      $select: 'id,name,size,contentType,isInline',
    });
    const chosen = attachments.filter((attachment) =>
      wanted ? wanted.includes(attachment.id ?? '') : !attachment.isInline,
    );
    if (chosen.length === 0) {
      const others = attachments.map(formatAttachment).join('\n');
      return others
        ? `There is no such attachment. Name the ids of these to save them:\n${others}`
        : 'The e-mail has no attachments.';
    }
    const results: string[] = [];
    for (const attachment of chosen) {
      results.push(await saveAttachment(attachment, call, { list, outputDir }));
    }
    return results.join('\n');
  },
});

async function saveAttachment(
  attachment: Attachment,
  { graph, runtime }: ToolCall,
  { list, outputDir }: { list: string; outputDir?: string },
): Promise<string> {
  const { id, name } = attachment;
  const type = String(Reflect.get(attachment, '@odata.type'));
  if (type.endsWith('referenceAttachment')) {
    return `${name} is a link to a file in the cloud; the e-mail's text has it`;
  }
  const content = await graph.send(list + graphPath`/${id ?? ''}/$value`, { isTransfer: true });
  // An attached e-mail is downloaded in the format of mail programs.
  const fileName = type.endsWith('itemAttachment') ? `${name}.eml` : (name ?? undefined);
  const request = { outputDir, fileName, driveItemId: 'attachment' };
  const response = graph.trackDownload(content);
  return `Saved ${await saveDownload(response, request, {}, runtime.getDownloadsDir)}`;
}

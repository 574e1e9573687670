import { mkdir, readdir } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import { getChatWorkspacePath } from '#main/lib/data/paths/path-manager.ts';
import { jsonDigest } from '#main/lib/system/json-digest.ts';
import {
  makeReadOnly,
  markAsUsed,
  removeUnusedCopies,
} from '#main/lib/files/remote-cache/viewed-copies.ts';
import type { CloudScope } from '#shared/cloud-tasks/cloud-scope.ts';
import { CloudTaskError } from '../connection/cloud-task-error.ts';
import type { SidebarFile } from '../files/cloud-task-output-service.ts';
import type { CloudTaskService } from '../service/cloud-task-service.ts';

interface TaskRequest {
  scope: CloudScope;
  taskId: string;
}

type Tasks = Pick<
  CloudTaskService,
  'captureSidebarFile' | 'captureTaskSource' | 'restoreSidebarFile'
> & {
  outputs: Pick<
    CloudTaskService['outputs'],
    'copyTo' | 'inspect' | 'resolveAnnotationOriginalFile'
  >;
};

/** What a tab stores of its file. The page keeps the tabs of all tasks, for each identity. */
export const sidebarFileSchema = z.strictObject({
  path: z.string().min(1).max(4096),
  name: z.string().min(1).max(512),
  kind: z.enum(['artifact', 'workspace']),
});

/** Returns what a tab has to store of its file. Throws `NOT_FOUND` if the file was not listed. */
export function captureCloudSidebarArtifact(
  tasks: Tasks,
  owner: string,
  { resourceId, ...task }: TaskRequest & { resourceId: string },
): SidebarFile {
  const file = tasks.captureSidebarFile(owner, { ...task, resourceId });
  if (!file) throw new CloudTaskError('NOT_FOUND');
  return file;
}

/**
 * Makes the file of a tab readable, also after a restart. Returns its resource id, the path of a copy that viewers can
 * show, and where the task itself sees the file. Another version of the file has another copy.
 */
export async function restoreCloudSidebarArtifact(
  tasks: Tasks,
  owner: string,
  { file, ...task }: TaskRequest & { file: SidebarFile },
  // Pages may load files from the identity's workspace.
  root = path.join(getChatWorkspacePath(), '.remote-files', 'background-tasks'),
): Promise<{ resourceId: string; filePath: string; taskPath: string | undefined }> {
  const source = tasks.captureTaskSource(owner, task);
  source.assertCurrent();
  const resourceId = await tasks.restoreSidebarFile(owner, task, file);
  source.assertCurrent();
  const named = { ...task, resourceId };
  const output = await tasks.outputs.inspect(Number(owner), named);
  const folder = path.join(root, jsonDigest([task.taskId, file.path, output.version]));
  await mkdir(folder, { recursive: true, mode: 0o700 });
  await markAsUsed(folder);
  await removeUnusedCopies(root);
  // A file gets its name only when it is complete.
  const [known] = (await readdir(folder)).filter(
    (name) => !name.startsWith('.nuvikwork-download-'),
  );
  const filePath =
    known === undefined
      ? await tasks.outputs.copyTo(folder, Number(owner), { ...task, ...output })
      : path.join(folder, known);
  await makeReadOnly(filePath);
  source.assertCurrent();
  const taskPath = tasks.outputs.resolveAnnotationOriginalFile(Number(owner), named);
  return { resourceId, filePath, taskPath };
}

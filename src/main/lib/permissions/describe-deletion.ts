import { countDeleteImpact } from '#main/lib/system/delete-impact.ts';
import type { ApprovalDescription } from '#shared/chat-session/interactions.ts';
import type { Translator } from '#shared/locale/translate.ts';
import { listFolder, nameFile } from './place-names.ts';

const maxCount = 1000;

/** Describes a deletion with the number of files that it takes along. */
export async function describeDeletion(
  paths: readonly string[],
  taskDirectory: string,
  t: Translator,
): Promise<ApprovalDescription> {
  const targets = paths.map((file) => ({ path: file, recursive: true }));
  // What cannot be counted is still shown by name.
  const { count, truncated } = await countDeleteImpact(targets, maxCount).catch(() => ({
    count: 0,
    truncated: false,
  }));
  const several = truncated ? 'permissions.bulkDeletion' : 'permissions.severalDeletion';
  return {
    title: count > 1 ? t(several, { count }) : t('permissions.deletion'),
    summary: t('permissions.deletion.summary'),
    subject: paths.map((file) => nameFile(file, taskDirectory)).join('\n'),
    details: listFolder(taskDirectory, taskDirectory, t),
  };
}

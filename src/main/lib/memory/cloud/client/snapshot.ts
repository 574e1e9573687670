import * as z from 'zod';
import {
  type CloudCore,
  cloudMemoryStateSchema,
  type CloudRecord,
  cloudRecordSchema,
  coreSchema,
  personaConfigSchema,
} from '#shared/memory/cloud-records.ts';
import { CloudMemoryError } from '../errors.ts';

/** A consistent copy of everything that the service keeps for an account. */
export const cloudSnapshotSchema = z.object({
  viewVersion: z.string(),
  publishedState: cloudMemoryStateSchema.optional(),
  core: coreSchema,
  coreETag: z.string(),
  records: z.array(cloudRecordSchema),
  personaConfig: personaConfigSchema.optional(),
});
export type CloudSnapshot = z.infer<typeof cloudSnapshotSchema>;

/** These mean that the memory has changed while it was read. */
const movedCodes = new Set([
  'VIEW_CHANGED',
  'VERSION_CONFLICT',
  'CORE_VIEW_CHANGED',
  'CORE_LIST_VIEW_CHANGED',
]);

export function isViewMoved(error: unknown): boolean {
  return (
    error instanceof CloudMemoryError &&
    (error.status === 409 || error.status === 412) &&
    movedCodes.has(error.code)
  );
}

/** Throws unless the core files and the placed records describe the same entries. */
export function assertCoreProjection(
  core: CloudCore,
  stateETag: string,
  records: readonly CloudRecord[],
): void {
  const viewVersion = stateETag.slice(1, -1);
  const placed = new Map(
    records
      .filter(({ scope, source }) => source && ['user', 'memory', 'soul'].includes(scope))
      .map((record) => [record.id, record]),
  );
  for (const file of core.files) {
    for (const { memory_id: id, version, from, lines } of file.entries) {
      const record = placed.get(id);
      const source = record?.source;
      const isSame =
        record?.version === version &&
        source?.path === file.path &&
        source.from === from &&
        source.lines === lines &&
        source.view_version === viewVersion;
      if (!isSame) throw viewChanged();
      placed.delete(id);
    }
  }
  if (placed.size > 0) throw viewChanged();
}

function viewChanged(): CloudMemoryError {
  return new CloudMemoryError('CORE_LIST_VIEW_CHANGED', { status: 412 });
}

import { readFile } from 'node:fs/promises';
import path from 'node:path';
import type { Lease } from '#main/lib/system/lease.ts';
import { CodedError } from '#shared/errors.ts';
import {
  type CloudMemoryProjection,
  type CloudMemoryWriter,
  cloudMemory,
} from '../../cloud-memory.ts';
import { memoryChanged } from '../../memory-events.ts';
import { MemorySearchService } from '../../search/memory-search-service.ts';
import type { CloudSnapshot } from '../client/snapshot.ts';
import { CloudMemoryError, isCloudFailure } from '../errors.ts';
import type { CloudMemoryService } from '../service/cloud-memory-service.ts';
import { createEditorStep, type EditorStep } from '../service/editor-writes.ts';
import { planCoreEdit, planDailyEdit } from '../service/plan-edits.ts';

interface Agent {
  agentName: string;
  awarenessDir: string;
  lease: Lease;
}

/** Makes the local copy of the cloud memory the agent's memory. The local files are not used any more. */
export function bindCloudProjection(
  { agentName, awarenessDir, lease }: Agent,
  service: CloudMemoryService,
): void {
  lease.assertCurrent();
  const { files: directory } = service.store;
  unbindCloudMemory(agentName);
  const projection: CloudMemoryProjection = {
    directory,
    managesCloudPersona: () => service.store.snapshot()?.personaConfig !== undefined,
    writer: createWriter(service),
  };
  cloudMemory.projections.set(agentName, projection);
  cloudMemory.rolloutDirectories.set(agentName, directory);
  cloudMemory.legacyDirectories.set(agentName, awarenessDir);
}

/** Makes a working copy the agent's memory, in which it goes on while the cloud cannot be used. */
export function bindWorkspace({ agentName, lease }: Agent, directory: string): void {
  lease.assertCurrent();
  unbindCloudMemory(agentName);
  cloudMemory.rolloutDirectories.set(agentName, directory);
  cloudMemory.writableDirectories.add({ directory, assertCurrent: lease.assertCurrent });
  announceChange(agentName);
}

/** Makes the local files the agent's memory again. */
export function unbindCloudMemory(agentName: string): void {
  const directory = cloudMemory.rolloutDirectories.get(agentName);
  for (const writable of cloudMemory.writableDirectories) {
    if (writable.directory === directory) cloudMemory.writableDirectories.delete(writable);
  }
  cloudMemory.projections.delete(agentName);
  cloudMemory.rolloutDirectories.delete(agentName);
  cloudMemory.legacyDirectories.delete(agentName);
}

/** Refuses writes to the directory's memory files until the returned function is called. */
export function closeMemoryDirectory(agentName: string, directory: string): () => void {
  const writable = Array.from(cloudMemory.writableDirectories).find(
    (each) => each.directory === directory,
  );
  if (writable) cloudMemory.writableDirectories.delete(writable);
  else cloudMemory.legacyDirectories.set(agentName, directory);
  return () => {
    if (writable) cloudMemory.writableDirectories.add(writable);
    else cloudMemory.legacyDirectories.delete(agentName);
  };
}

/** Writes the persona to where sessions read it, and tells the search and the windows what has changed. */
export async function publishCloudMemory(
  { agentName, awarenessDir, lease }: Agent,
  { personaConfig }: CloudSnapshot,
): Promise<void> {
  const persona = personaConfig?.settings.persona;
  const file = path.join(awarenessDir, 'SOUL.md');
  if (persona?.initialized && (await readFile(file, 'utf8').catch(() => '')) !== persona.content) {
    await lease.writeFile(file, persona.content);
  }
  announceChange(agentName);
}

function announceChange(agentName: string): void {
  MemorySearchService.getInstance(agentName).markDirty();
  const files = ['MEMORY.md', 'USER.md'].map((displayName) => ({ displayName }));
  memoryChanged.emit({ subChatId: '', files });
}

function createWriter(service: CloudMemoryService): CloudMemoryWriter {
  return {
    writeEntries: (target, before, after, importance) =>
      report(
        service.edit(
          (snapshot) => planCoreEdit(snapshot, target, before, after, () => importance),
          target,
        ),
      ),
    async setImportance(target, entry, importance) {
      const find = ({ records }: CloudSnapshot) =>
        records.find(({ scope, memory }) => scope === target && memory === entry);
      const known = service.store.snapshot();
      if (!known || find(known)?.metadata.importance === importance) return;
      const plan = (snapshot: CloudSnapshot): EditorStep[] => {
        const record = find(snapshot);
        const draft = { scope: target, memory: entry, metadata: { importance } };
        return record ? [createEditorStep(record, draft)] : [];
      };
      await report(service.edit(plan, target));
    },
    writeDailyNote: (date, before, after) =>
      report(service.edit((snapshot) => planDailyEdit(snapshot, date, before, after))),
    clear: () =>
      report(
        service.edit(({ records }) =>
          records
            .filter(({ scope }) => scope === 'memory' || scope === 'user' || scope === 'daily')
            .map((record) => createEditorStep(record, undefined)),
        ),
      ),
    async refreshPersona() {
      try {
        await service.readPersonaForEditor();
      } catch (error) {
        if (!isCloudFailure(error)) throw error;
      }
    },
    async writePersona(content) {
      await report(service.savePersona(content));
    },
  };
}

const unavailable = 'The cloud memory cannot be reached, so nothing was saved. Try again later.';

/** Converts a failure into one that the user and the agent understand. */
async function report(work: Promise<unknown>): Promise<void> {
  try {
    await work;
  } catch (error) {
    if (error instanceof CloudMemoryError && error.code === 'CAPACITY_EXCEEDED') {
      throw new CodedError('MEMORY_FILE_TOO_LARGE');
    }
    throw isCloudFailure(error)
      ? new CodedError('CLOUD_MEMORY_UNAVAILABLE', { message: unavailable, cause: error })
      : error;
  }
}

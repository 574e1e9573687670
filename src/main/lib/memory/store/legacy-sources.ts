import path from 'node:path';
import { cloudMemory } from '../cloud-memory.ts';

/** Throws `MEMORY_SOURCE_CHANGED` if the cloud memory has replaced this file, so that a write would be lost. */
export function assertLegacyMemoryWritable(file: string): void {
  const segments = file.split(path.sep);
  if (segments.includes('rollout-local') && segments.includes('.cloud-memory')) {
    const owner = Array.from(cloudMemory.writableDirectories).find(({ directory }) =>
      file.startsWith(directory + path.sep),
    );
    if (!owner) throw sourceChanged();
    owner.assertCurrent();
  }
  for (const [agentName, directory] of cloudMemory.legacyDirectories.entries()) {
    const relative = path.relative(directory, file).split(path.sep).join('/').toLowerCase();
    const isMemory = /^(?:memory|user)\.md$|^memory\/[^/]+\.md$/.test(relative);
    const isCloudPersona =
      relative === 'soul.md' &&
      cloudMemory.projections.get(agentName)?.managesCloudPersona() !== false;
    if (isMemory || isCloudPersona) throw sourceChanged();
  }
}

function sourceChanged(): Error {
  return new Error('MEMORY_SOURCE_CHANGED');
}

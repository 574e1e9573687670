import { isArtifactSet, modelArtifactFiles, runtimeArtifactFiles } from './model-manifest.ts';
import type { ArtifactManifest, ArtifactProgressEvent } from './types.ts';

/**
 * Returns a listener that gets the progress of all files of one kind together, if the manifest has several files. Otherwise
 * it gets the events as they are.
 */
export function aggregateArtifactSetProgress(
  manifest: ArtifactManifest,
  listener: (event: ArtifactProgressEvent) => void,
): (event: ArtifactProgressEvent) => void {
  if (!isArtifactSet(manifest)) return listener;
  const received = new Map<string, number>();
  const files = [...runtimeArtifactFiles(manifest), ...modelArtifactFiles(manifest)];
  return (event) => {
    received.set(event.artifactId, event.receivedBytes);
    const ofKind = files.filter(({ kind }) => kind === event.kind);
    const receivedBytes = ofKind.reduce((sum, { id }) => sum + (received.get(id) ?? 0), 0);
    const totalBytes = ofKind.reduce((sum, { sizeBytes }) => sum + sizeBytes, 0);
    const percent = percentOf(receivedBytes, totalBytes);
    listener({ ...event, receivedBytes, totalBytes, percent });
  };
}

export function percentOf(received: number, total: number): number {
  return Math.min(100, Math.floor((received / total) * 100));
}

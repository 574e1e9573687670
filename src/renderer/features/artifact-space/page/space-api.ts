import type { PageSession } from '#renderer/platform/identity/page-session.ts';
import {
  artifactRef,
  type ArtifactReference,
  type ArtifactSource,
} from '#shared/artifact-space/records.ts';
import { CodedError } from '#shared/errors.ts';
import {
  ARTIFACT_SPACE_EVENTS,
  type ArtifactSpaceEventFields,
} from '#shared/tracking-events/artifact-space.ts';

export type Track = (
  event: keyof typeof ARTIFACT_SPACE_EVENTS,
  fields: ArtifactSpaceEventFields,
) => void;
export type ArtifactSpaceAPI = ReturnType<typeof createArtifactSpaceAPI>;

/** Returns the page's client. It belongs to one identity, and `isCurrent` also ends when the page closes. */
export function createArtifactSpaceAPI({ rpc, isCurrent }: Pick<PageSession, 'rpc' | 'isCurrent'>) {
  const procedures = rpc.artifactSpace;
  const lookups = new Map<string, { signal: AbortSignal; answer: Promise<ArtifactSource> }>();
  let sourceSequence = 0;
  // A lost event is not worth telling the user about.
  const track: Track = (event, properties) =>
    void procedures.track
      .mutate({ event_type: ARTIFACT_SPACE_EVENTS[event], properties })
      .catch(() => {});

  /** Callers with a live signal share one request for each artifact. */
  async function resolveConversation(
    artifact: ArtifactReference,
    signal?: AbortSignal,
  ): Promise<ArtifactSource> {
    if (!isCurrent()) throw new CodedError('IDENTITY_SCOPE_STALE');
    const query = () => procedures.resolveConversation.query(artifactRef(artifact), { signal });
    if (!signal) return query();
    const key = JSON.stringify([artifact.resourceType, artifact.resourceId]);
    const running = lookups.get(key);
    if (running && !running.signal.aborted) return running.answer;
    const lookup = { signal, answer: query() };
    lookups.set(key, lookup);
    return lookup.answer.finally(() => lookups.get(key) === lookup && lookups.delete(key));
  }

  return {
    procedures,
    isCurrent,
    track,
    resolveConversation,
    /** Returns a check that holds until the page closes or the user opens another source. */
    beginOpeningSource(): () => boolean {
      const sequence = ++sourceSequence;
      return () => sequence === sourceSequence && isCurrent();
    },
    readPreviewImage: (artifact: ArtifactReference, signal?: AbortSignal) =>
      procedures.readPreviewImage.query(artifactRef(artifact), { signal }),
  };
}

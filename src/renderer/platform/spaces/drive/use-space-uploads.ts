import { useSyncExternalStore } from 'react';
import { toast } from '#renderer/platform/design/toast.tsx';
import { usePageSession } from '#renderer/platform/identity/page-context.ts';
import type { PageSession } from '#renderer/platform/identity/page-session.ts';
import { t } from '#renderer/platform/locale/t.ts';
import type { SpaceDriveContext } from '#shared/spaces/route-request.ts';
import { type SpaceUpload, SpaceUploads } from './space-uploads.ts';

/** The uploads of each sign-in, by space. They outlive the list that shows them. */
const uploadsBySession = new WeakMap<PageSession, Map<string, SpaceUploads>>();

/** Returns the uploads into a collection of a space, and renders again when they change. */
export function useSpaceUploads(context: SpaceDriveContext): {
  uploads: SpaceUploads;
  list: readonly SpaceUpload[];
} {
  const session = usePageSession();
  const uploads = uploadsInto(session, context);
  return { uploads, list: useSyncExternalStore(uploads.subscribe, uploads.list) };
}

function uploadsInto(session: PageSession, context: SpaceDriveContext): SpaceUploads {
  const bySpace = uploadsBySession.get(session) ?? new Map<string, SpaceUploads>();
  uploadsBySession.set(session, bySpace);
  const key = `${context.spaceId}/${context.collection}`;
  const known = bySpace.get(key);
  if (known) return known;
  const { drive } = session.rpc.collaborationSpace;
  const uploads = new SpaceUploads({ drive, context, onArrived: announce });
  bySpace.set(key, uploads);
  return uploads;
}

function announce(name: string, arrivedAs: string): void {
  if (arrivedAs !== name) toast(t('spaces.drive.upload.renamed', { name, arrivedAs }));
}

/** Ends the uploads into a space to which the user no longer belongs. */
export function endSpaceUploads(session: PageSession, spaceId: string): void {
  const bySpace = uploadsBySession.get(session);
  for (const [key, uploads] of bySpace ?? []) {
    if (!key.startsWith(`${spaceId}/`)) continue;
    uploads.dispose();
    bySpace?.delete(key);
  }
}

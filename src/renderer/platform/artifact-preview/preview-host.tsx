import { atom, useAtomValue } from 'jotai';
import type { ComponentType } from 'react';
import * as z from 'zod';

const previewRequestSchema = z.object({
  id: z.string().min(1),
  ref: z.looseObject({ resourceType: z.string().min(1), filePath: z.string().optional() }),
  /** Is "space" if the artifact space shows the preview itself, and "app" for an application's viewer. */
  presentation: z.string().optional(),
});

export type PreviewRequest = z.infer<typeof previewRequestSchema>;

/** Holds the one artifact that the window has been asked to preview. */
export const previewRequestAtom = atom<PreviewRequest | undefined>(undefined);

type Preview = ComponentType<{ request: PreviewRequest }>;

interface Deps {
  previews: Record<'application' | 'local' | 'generic', Preview>;
  /** Returns whether the user's organisation lists page applications. */
  usePageAppsListed: () => boolean;
}

/** Returns the component that shows the requested preview outside the artifact space. */
export function createArtifactPreviewHost({ previews, usePageAppsListed }: Deps) {
  return function ArtifactPreviewHost() {
    const request = previewRequestSchema.safeParse(useAtomValue(previewRequestAtom)).data;
    const arePageAppsListed = usePageAppsListed();
    if (!request || request.presentation === 'space') return null;
    const { resourceType, filePath } = request.ref;
    if (resourceType === 'page_app' && !arePageAppsListed) return null;
    const LocalPreview = request.presentation === 'app' ? previews.application : previews.local;
    const Shown = resourceType === 'local_file' && filePath ? LocalPreview : previews.generic;
    return <Shown key={request.id} request={request} />;
  };
}

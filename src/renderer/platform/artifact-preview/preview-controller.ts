import { useEffect, useMemo, useState } from 'react';
import { toast } from '../design/toast.tsx';
import type { LabelKey } from '#shared/locale/page-texts.ts';
import { t } from '../locale/t.ts';

type Opening<Source> = { source: Source; url?: string } | { unavailable: string };

interface PreparedDraft<Draft> {
  draft: Draft;
  onDraftUsed: () => void;
  /** Drops a draft whose preview was closed before it could be shown. */
  discard: () => void;
}

type PreviewState<Resource, Source, Draft> = { resource: Resource; title: string } & (
  | { resolving: true }
  | { resolving: false; source: Source; url?: string; draft: Draft; onDraftUsed: () => void }
);

const unavailableTexts: Partial<Record<string, LabelKey>> = {
  not_found: 'artifactSpace.previewNotFound',
  forbidden: 'artifactSpace.previewForbidden',
  unsupported: 'artifactSpace.previewUnsupported',
};

/** Opens an artifact together with a fresh draft of a conversation about it. The arguments must be stable. */
export function useArtifactPreviewController<Resource, Source, Draft>(
  resolveOpening: (resource: Resource, signal: AbortSignal) => Promise<Opening<Source>>,
  isCurrent: () => boolean,
  prepareDraft: (resource: Resource, signal: AbortSignal) => Promise<PreparedDraft<Draft>>,
) {
  const [preview, setPreview] = useState<PreviewState<Resource, Source, Draft>>();
  const controller = useMemo(() => {
    let running: AbortController | undefined;
    const cancel = (): void => running?.abort();
    async function open(resource: Resource, title: string): Promise<void> {
      cancel();
      running = new AbortController();
      const { signal } = running;
      const isWanted = (): boolean => !signal.aborted && isCurrent();
      if (!isWanted()) return;
      setPreview({ resource, title, resolving: true });
      try {
        const opening = await resolveOpening(resource, signal);
        if (!isWanted()) return;
        if ('unavailable' in opening) {
          toast(t(unavailableTexts[opening.unavailable] ?? 'artifactSpace.sourceUnavailable'));
          return;
        }
        const { discard, ...draft } = await prepareDraft(resource, signal);
        if (isWanted()) setPreview({ resource, title, resolving: false, ...opening, ...draft });
        else discard();
      } catch {
        if (isWanted()) toast.error(t('artifactSpace.operationFailed'));
      } finally {
        if (!signal.aborted) setPreview((shown) => (shown?.resolving ? undefined : shown));
      }
    }
    return { open, cancel };
  }, [resolveOpening, isCurrent, prepareDraft]);
  useEffect(() => controller.cancel, [controller]);
  const closePreview = (): void => {
    controller.cancel();
    setPreview(undefined);
  };
  return { controller, preview, closePreview };
}

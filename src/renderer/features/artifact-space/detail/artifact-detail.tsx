import { useQuery } from '@tanstack/react-query';
import { ExternalLink } from 'lucide-react';
import { useEffect, useMemo, useState } from 'react';
import type { PreviewReference } from '#renderer/platform/annotations/reference.ts';
import { useDraftReferences } from '#renderer/platform/composer/use-draft-references.ts';
import { Button } from '#renderer/platform/design/button.tsx';
import { FileLinksContext } from '#renderer/platform/design/markdown/file-links.tsx';
import { EmptyState, ErrorState } from '#renderer/platform/design/states.tsx';
import { showErrorToast } from '#renderer/platform/design/toast.tsx';
import { openExternal } from '#renderer/platform/design/open-external.ts';
import { useOpenPage } from '#renderer/platform/workbench/use-open-page.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { FileView } from '#renderer/platform/viewers/file-view.tsx';
import { ViewerLoading } from '#renderer/platform/viewers/viewer-states.tsx';
import type { ViewedFile } from '#renderer/platform/workbench/viewer-types.ts';
import { MainHeader } from '#renderer/platform/workbench/main-header.tsx';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import {
  type ArtifactItem,
  type ArtifactReference,
  artifactSpaceSessionId,
} from '#shared/artifact-space/records.ts';
import { resolveArtifactPath } from '#shared/artifacts/artifact-paths.ts';
import type { LabelKey } from '#shared/locale/page-texts.ts';
import { readArtifactError } from '../actions/results.ts';
import { useArtifactActions } from '../actions/use-artifact-actions.ts';
import { useArtifactSpace } from '../page/space-context.ts';
import { ArtifactComposer, draftOfArtifact } from '../tasks/artifact-composer.tsx';

const problemsByStatus: Partial<Record<number, LabelKey>> = {
  403: 'artifactSpace.previewForbidden',
  404: 'artifactSpace.previewNotFound',
  413: 'artifactSpace.previewTooLarge',
};

/** Shows one artifact above a composer that starts a task about it. */
export function ArtifactDetail({
  reference: { resourceType, resourceId },
}: {
  reference: ArtifactReference;
}) {
  const { procedures } = useArtifactSpace();
  const actions = useArtifactActions();
  const detail = useQuery({
    ...procedures.detail.queryOptions({ resourceType, resourceId }),
    gcTime: 0,
    retry: false,
  });
  const [focused, setFocused] = useState<PreviewReference>();
  const item = detail.data;
  useEffect(() => {
    // The time is used only for sorting.
    procedures.recordAccess.mutate({ resourceType, resourceId }).catch(() => {});
  }, [procedures, resourceType, resourceId]);
  return (
    <>
      <MainHeader
        title={item?.name ?? t('artifactSpace.title')}
        back={{
          label: t('artifactSpace.back'),
          onClick: () => mainNavigation.navigate({ type: 'artifact-space' }),
        }}
      >
        {item?.origin && (
          <Button kind="quiet" onClick={() => void actions.openArtifactSource(item)}>
            {t('artifactSpace.openSource')}
          </Button>
        )}
      </MainHeader>
      {item ? (
        <Preview item={item} focused={focused} />
      ) : (
        <Pending error={detail.error} onRetry={() => void detail.refetch()} />
      )}
      {item?.capabilities.can_attach_to_chat && (
        <ArtifactComposer item={item} onFocusAnnotation={setFocused} />
      )}
    </>
  );
}

interface PreviewProps {
  item: ArtifactItem;
  focused: PreviewReference | undefined;
}

function Preview({ item, focused }: PreviewProps) {
  const { localPath, origin, name } = item;
  if (localPath && origin)
    return (
      <FilePreview
        item={item}
        focused={focused}
        file={{ subChatId: origin.sessionId, path: localPath, name }}
      />
    );
  if (item.pageDomain) return <PageCard name={name} domain={item.pageDomain} />;
  if (item.targetUrl) return <LinkCard name={name} url={item.targetUrl} />;
  return <CloudFilePreview item={item} focused={focused} />;
}

function CloudFilePreview({ item, focused }: PreviewProps) {
  const { procedures } = useArtifactSpace();
  const cached = useQuery({
    queryKey: [...procedures.detail.queryKey(item), 'cached'],
    queryFn: () => procedures.cacheFile.mutate({ resourceId: item.resourceId, purpose: 'preview' }),
    gcTime: 0,
    retry: false,
  });
  if (!cached.data) return <Pending error={cached.error} onRetry={() => void cached.refetch()} />;
  return (
    <FilePreview
      item={item}
      focused={focused}
      file={{ subChatId: artifactSpaceSessionId, path: cached.data.filePath, name: item.name }}
    />
  );
}

function FilePreview({ item, focused, file }: PreviewProps & { file: ViewedFile }) {
  const references = useDraftReferences();
  const { path, subChatId } = file;
  const links = useMemo(
    () => ({
      shortPath: () => undefined,
      show: () => {},
      pictureOf: (link: string) => ({
        subChatId,
        path: resolveArtifactPath(`${path}/..`, link),
      }),
    }),
    [path, subChatId],
  );
  const annotate = (reference: PreviewReference): void => {
    const draftName = draftOfArtifact(item);
    // A cloud file is named by its id, because the shown copy is not the one that gets attached.
    const named = item.localPath
      ? reference
      : { ...reference, source: { id: item.id, name: item.name } };
    references
      .setReferences(draftName, [...references.read(draftName), named])
      .catch(showErrorToast);
  };
  return (
    <FileLinksContext value={links}>
      <FileView key={path} file={file} focused={focused} onAnnotate={annotate} />
    </FileLinksContext>
  );
}

function PageCard({ name, domain }: { name: string; domain: string }) {
  // A restricted page refuses its plain address.
  const openPage = useOpenPage();
  return (
    <EmptyState icon={ExternalLink} title={name} text={domain}>
      <Button onClick={() => openPage(domain)}>{t('artifactSpace.openLink')}</Button>
    </EmptyState>
  );
}

/** Loads nothing from the address, which the agent has written, before the user opens it. */
function LinkCard({ name, url }: { name: string; url: string }) {
  return (
    <EmptyState icon={ExternalLink} title={name} text={url}>
      <Button onClick={() => void openExternal(url)}>{t('artifactSpace.openLink')}</Button>
    </EmptyState>
  );
}

function Pending({ error, onRetry }: { error: unknown; onRetry: () => void }) {
  if (!error) return <ViewerLoading />;
  const problem = problemsByStatus[readArtifactError(error).status];
  return problem ? (
    <p role="alert" className="m-auto p-6 text-center">
      {t(problem)}
    </p>
  ) : (
    <ErrorState error={error} onRetry={onRetry} />
  );
}
